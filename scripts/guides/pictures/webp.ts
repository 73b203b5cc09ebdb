/** Makes a screenshot light: few colours, without loss of any line. */
import type { Page } from 'playwright-core'

/** Screens have about ten colours; the others smooth the edges of letters. */
const COLOURS = 48

/** The browser that took the picture also writes it. */
export async function toWebp(page: Page, png: Buffer): Promise<Buffer> {
  const webp = await page.evaluate(reduce, { png: png.toString('base64'), colours: COLOURS })
  return Buffer.from(webp, 'base64')
}

/** Runs in the page. */
async function reduce({ png, colours }: { png: string; colours: number }): Promise<string> {
  const picture = await createImageBitmap(new Blob([Uint8Array.fromBase64(png)]))
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  const context = canvas.getContext('2d')!
  context.drawImage(picture, 0, 0)
  const image = context.getImageData(0, 0, canvas.width, canvas.height)
  const pixels = new Uint32Array(image.data.buffer)

  const counts = new Map<number, number>()
  for (const pixel of pixels) counts.set(pixel, (counts.get(pixel) ?? 0) + 1)
  const distance = (a: number, b: number) =>
    [0, 8, 16].reduce((sum, bits) => sum + (((a >> bits) & 255) - ((b >> bits) & 255)) ** 2, 0)
  // Each further colour is the one that would be missed most: a small dot's as much as a line's.
  const [first] = [...counts].reduce((most, other) => (other[1] > most[1] ? other : most))
  const nearest = new Map([...counts.keys()].map((colour) => [colour, first]))
  for (let kept = 1; kept < colours; kept++) {
    let missed = first
    let most = 0
    for (const [colour, count] of counts) {
      const loss = Math.sqrt(count) * distance(colour, nearest.get(colour)!)
      if (loss > most) [missed, most] = [colour, loss]
    }
    for (const [colour, now] of nearest) {
      if (distance(colour, missed) < distance(colour, now)) nearest.set(colour, missed)
    }
  }
  for (const [index, pixel] of pixels.entries()) pixels[index] = nearest.get(pixel)!
  context.putImageData(image, 0, 0)
  // Of this quality, nothing is lost.
  const webp = await canvas.convertToBlob({ type: 'image/webp', quality: 1 })
  return new Uint8Array(await webp.arrayBuffer()).toBase64()
}
