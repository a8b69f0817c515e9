import { bridge } from '../../core/bridge'
import { readAsDataUrl, readAsPng } from '../../core/data-url'

/** For sharp words on any screen. */
const SCALE = 2

/**
 * Draws the board as it stands on the page, as a PNG data URL.
 *
 * A canvas can't draw HTML, but it can draw an SVG picture, and that may hold HTML. Such a picture knows nothing of the
 * page around it and loads nothing. So it carries all that the board needs: a copy of the board, the page's style
 * rules, its pictures as data URLs, and the files of its font.
 */
export async function drawBoard(board: HTMLElement): Promise<string> {
  await document.fonts.ready
  const bounds = board.getBoundingClientRect()
  // Half a pixel would leave a see-through edge.
  const [width, height] = [Math.ceil(bounds.width), Math.ceil(bounds.height)]
  const copy = board.cloneNode(true) as HTMLElement
  copy.style.margin = '0'
  const [fonts] = await Promise.all([fontRules(board.textContent), carryPictures(board, copy)])

  // `:root` is the SVG here. What the page has for `html` and `body` finds elements of its own.
  const svg = `
    <svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" data-theme="${document.documentElement.dataset.theme}">
      <style><![CDATA[${[...pageRules(), ...fonts].join('\n')}]]></style>
      <foreignObject width="100%" height="100%">
        <html xmlns="http://www.w3.org/1999/xhtml"><body>${toXml(copy)}</body></html>
      </foreignObject>
    </svg>`
  const picture = await loadPicture(`data:image/svg+xml,${encodeURIComponent(svg)}`)
  return toPng(picture, width * SCALE, height * SCALE)
}

/** Without the characters that players may have in their names, and XML may not have at all. */
const toXml = (element: HTMLElement) =>
  new XMLSerializer().serializeToString(element).replace(/(?![\t\n\r])[\p{Cc}\p{Cs}\uFFFE\uFFFF]/gu, '')

async function loadPicture(src: string) {
  const picture = new Image()
  picture.src = src
  // The browser's own words are English.
  await picture.decode().catch(() => Promise.reject(new Error('导出失败')))
  return picture
}

function toPng(picture: HTMLImageElement, width: number, height: number): Promise<string> {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return readAsPng(canvas)
}

/** Puts data URLs into the copy in place of the board's pictures. One that can't be read is left out. */
async function carryPictures(board: HTMLElement, copy: HTMLElement) {
  const copies = copy.querySelectorAll('img')
  // Many players wear the same titles.
  const carried = new Map<string, Promise<string>>()
  await Promise.all(
    [...board.querySelectorAll('img')].map(async ({ currentSrc, offsetWidth, offsetHeight }, index) => {
      const own = copies[index]!
      const key = `${offsetWidth} ${currentSrc}`
      if (!carried.has(key)) carried.set(key, shrink(currentSrc, offsetWidth, offsetHeight))
      try {
        own.src = await carried.get(key)!
        // A title's picture that takes the colour of its text is its own mask.
        if (own.style.maskImage) own.style.maskImage = `url(${own.src})`
      } catch {
        own.remove()
      }
    }),
  )
}

/** A picture's data URL, no larger than the board draws it: an avatar may be a whole photo. */
async function shrink(src: string, width: number, height: number): Promise<string> {
  // The page may show what lies at another origin, but not read it.
  const picture = await loadPicture(/^https?:/.test(src) ? await bridge().app.readImage(src) : src)
  const { naturalWidth, naturalHeight } = picture
  const scale = SCALE * Math.max(width / naturalWidth, height / naturalHeight)
  return toPng(picture, naturalWidth * scale, naturalHeight * scale)
}

const rulesOf = ({ cssRules }: CSSStyleSheet) => [...cssRules]

const pageRules = () =>
  [...document.styleSheets]
    .flatMap(rulesOf)
    .filter((rule) => !(rule instanceof CSSFontFaceRule))
    .map(({ cssText }) => cssText)

/**
 * The page's own font comes in a hundred files, each for a few ranges of characters. The browser has loaded those for
 * which it found no installed font; of these the text needs some. Where the system has Chinese fonts there are none.
 */
function fontRules(text: string): Promise<string[]> {
  const loaded = [...document.fonts].filter(({ status }) => status === 'loaded')
  const characters = [...new Set(text)].map((character) => character.codePointAt(0)!)
  const ranges = loaded
    .map(({ unicodeRange }) => unicodeRange)
    .filter((range) => characters.some((character) => covers(range, character)))
  return Promise.all(
    [...document.styleSheets]
      .flatMap(rulesOf)
      .filter((rule) => rule instanceof CSSFontFaceRule)
      .filter(({ style }) => ranges.includes(style.getPropertyValue('unicode-range')))
      .map(embedFont),
  )
}

/** The range is written as in "U+4E00-4E1F, U+4E2D". */
const covers = (range: string, character: number) =>
  range.split(',').some((part) => {
    const [first, last = first] = part.replace('U+', '').split('-')
    return parseInt(first!, 16) <= character && character <= parseInt(last!, 16)
  })

async function embedFont({ cssText, parentStyleSheet }: CSSFontFaceRule): Promise<string> {
  const [, address] = /url\("([^"]+)"\)/.exec(cssText)!
  const file = await fetch(new URL(address!, parentStyleSheet?.href ?? document.baseURI))
  return cssText.replace(address!, await readAsDataUrl(await file.blob()))
}
