import { bridge } from '../../core/bridge'
import { readAsDataUrl } from '../../core/data-url'

/** For sharp words on any screen. */
const SCALE = 2

/** Draws the element as it stands on the page, as a PNG data URL. */
export async function drawBoard(board: HTMLElement): Promise<string> {
  await document.fonts.ready
  const bounds = board.getBoundingClientRect()
  // Half a pixel would leave a see-through edge.
  const [width, height] = [Math.ceil(bounds.width), Math.ceil(bounds.height)]
  const copy = board.cloneNode(true) as HTMLElement
  copy.style.margin = '0'
  const [fonts] = await Promise.all([fontRules(board.textContent), packPictures(board, copy)])

  // The page's own rules draw the copy: the root's stand on the SVG, those of `html` and `body` on elements within.
  const page = document.createElement('html')
  page.append(document.createElement('body'))
  page.lastElementChild!.append(copy)
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" data-theme="${document.documentElement.dataset.theme}">
<style>${escapeXml([...pageRules(), ...fonts].join('\n'))}</style>
<foreignObject width="100%" height="100%">${new XMLSerializer().serializeToString(page)}</foreignObject></svg>`

  const picture = await loadPicture(`data:image/svg+xml,${encodeURIComponent(svg)}`)
  return toPng(picture, width * SCALE, height * SCALE)
}

const escapeXml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')

async function loadPicture(src: string) {
  const picture = new Image()
  picture.src = src
  await picture.decode()
  return picture
}

function toPng(picture: HTMLImageElement, width: number, height: number): string {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/png')
}

const rulesOf = ({ cssRules }: CSSStyleSheet) => [...cssRules]

const pageRules = () =>
  [...document.styleSheets]
    .flatMap(rulesOf)
    .filter((rule) => !(rule instanceof CSSFontFaceRule))
    .map(({ cssText }) => cssText)

/** An SVG loads nothing, so it carries its pictures, no larger than they are drawn. */
async function packPictures(board: HTMLElement, copy: HTMLElement) {
  const packed = new Map<string, Promise<string>>()
  const copies = copy.querySelectorAll('img')
  await Promise.all(
    [...board.querySelectorAll('img')].map(async (shown, index) => {
      const own = copies[index]!
      const { currentSrc: src, offsetWidth, offsetHeight } = shown
      const key = `${offsetWidth} ${src}`
      if (!packed.has(key)) packed.set(key, shrink(src, offsetWidth, offsetHeight))
      try {
        own.src = await packed.get(key)!
        if (own.style.maskImage) own.style.maskImage = `url(${own.src})`
      } catch {
        own.remove()
      }
    }),
  )
}

async function shrink(src: string, width: number, height: number): Promise<string> {
  // The page may show what lies at another origin, but not read it.
  const picture = await loadPicture(/^https?:/.test(src) ? await bridge().app.readImage(src) : src)
  const { naturalWidth, naturalHeight } = picture
  const scale = SCALE * Math.max(width / naturalWidth, height / naturalHeight)
  return toPng(picture, naturalWidth * scale, naturalHeight * scale)
}

/** The files of the page's own font that the text is written in; none where the system has Chinese fonts. */
async function fontRules(text: string): Promise<string[]> {
  const inUse = [...document.fonts].filter(({ status }) => status === 'loaded')
  const ranges = new Set(inUse.map(({ unicodeRange }) => unicodeRange))
  const characters = [...new Set(text)].map((character) => character.codePointAt(0)!)
  const wanted = [...document.styleSheets]
    .flatMap(rulesOf)
    .filter((rule) => rule instanceof CSSFontFaceRule)
    .filter(({ style }) => {
      const range = style.getPropertyValue('unicode-range')
      return ranges.has(range) && characters.some((character) => covers(range, character))
    })
  return Promise.all(wanted.map(embedFont))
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
