import { bridge } from '../../core/bridge'
import { readAsDataUrl, readAsPng } from '../../core/data-url'

/** The picture has twice the size of the board, so that its text is sharp on any screen. */
const SCALE = 2

/**
 * Returns a PNG data URL with the board as it looks on the page.
 *
 * A canvas can't draw HTML, but it can draw an SVG picture that contains HTML. Such a picture can't use the styles of
 * the page around it, and can't load files. It therefore contains everything that the board needs: a copy of the board,
 * the page's style rules, its pictures as data URLs, and the files of its font.
 */
export async function drawBoard(board: HTMLElement): Promise<string> {
  await document.fonts.ready
  const bounds = board.getBoundingClientRect()
  // The size is rounded up, because half a pixel would give the picture a partly transparent edge.
  const [width, height] = [Math.ceil(bounds.width), Math.ceil(bounds.height)]
  const copy = board.cloneNode(true) as HTMLElement
  copy.style.margin = '0'
  const [fonts] = await Promise.all([fontRules(board.textContent), carryPictures(board, copy)])

  // `:root` is the SVG in this picture. The page's style rules for `html` and `body` need elements of their own.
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

/** Converts an element to XML, without the characters that a player's name can contain but XML can't. */
const toXml = (element: HTMLElement) =>
  new XMLSerializer().serializeToString(element).replace(/(?![\t\n\r])[\p{Cc}\p{Cs}\uFFFE\uFFFF]/gu, '')

async function loadPicture(src: string) {
  const picture = new Image()
  picture.src = src
  // Replaces the browser's own error message, which is in English.
  await picture.decode().catch(() => Promise.reject(new Error('导出失败')))
  return picture
}

function toPng(picture: HTMLImageElement, width: number, height: number): Promise<string> {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return readAsPng(canvas)
}

/** Replaces the pictures in the copy by data URLs. A picture that can't be read is removed. */
async function carryPictures(board: HTMLElement, copy: HTMLElement) {
  const copies = copy.querySelectorAll('img')
  // Each picture is converted only once for each width, because many players wear the same titles.
  const carried = new Map<string, Promise<string>>()
  await Promise.all(
    [...board.querySelectorAll('img')].map(async ({ currentSrc, offsetWidth, offsetHeight }, index) => {
      const own = copies[index]!
      const key = `${offsetWidth} ${currentSrc}`
      if (!carried.has(key)) carried.set(key, shrink(currentSrc, offsetWidth, offsetHeight))
      try {
        own.src = await carried.get(key)!
        // Some titles take the colour of the text. Their picture is also their mask, which needs the data URL, too.
        if (own.style.maskImage) own.style.maskImage = `url(${own.src})`
      } catch {
        own.remove()
      }
    }),
  )
}

/** Returns a picture as a data URL, reduced to the size that the board needs: an avatar may be a large photo. */
async function shrink(src: string, width: number, height: number): Promise<string> {
  // The page can show pictures from other origins, but can't read them. The main process reads them instead.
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
 * Returns the rules of the fonts that the text needs, with the font files inside. The page's font has a hundred files.
 * The browser has loaded those with characters that no installed font has: none on a system with Chinese fonts.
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

/** Whether a range such as "U+4E00-4E1F, U+4E2D" contains a character. */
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
