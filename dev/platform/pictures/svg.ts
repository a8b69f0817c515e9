/**
 * Wraps drawn shapes in a standalone SVG document and joins repeated pieces, numbered from 0, into
 * one string.
 */
export type Random = () => number

export const svg = (width: number, height: number, content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}">${content}</svg>`

export const times = (count: number, draw: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => draw(index)).join('')
