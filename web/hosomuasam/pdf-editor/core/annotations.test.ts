/*
 * Checks the geometry and the pixel work of annotations on plain objects, without a page or a
 * canvas. The turning test changes one page's annotations in place and turns them back, so each
 * call has to name the frame as it stood before that turn. The other two tests resize copies and
 * rewrite a pixel array in place.
 */
import { expect, test } from 'vitest'
import { type Annotation, turnedPoint, resizeAnnotation, clearPaper, xoayChuThich } from './annotations'

const look = { colour: '#000000', lineWidth: 1 }
const all = (): Annotation[] => [
  { kind: 'cover', x: 10, y: 20, w: 30, h: 40, ...look },
  { kind: 'text', x: 10, y: 20, fontSize: 12, colour: '#000000', isBold: false, text: 'a' },
  { kind: 'pen', points: [[10, 20], [100, 200]], ...look }, // prettier-ignore
]

test('a quarter turn keeps everything on its spot of the paper; four of them, or one back, change nothing', () => {
  const page = { annotations: all() }
  // In a frame 800 high, (x, y) goes to (800 - y, x): the cover's corners (10, 20) and (40, 60)
  // land on (780, 10) and (740, 40).
  xoayChuThich(page, true, 600, 800)
  expect(page.annotations).toMatchObject([
    { x: 740, y: 10, w: 40, h: 30 },
    { x: 780, y: 10, angle: 90 },
    { points: [[780, 10], [600, 100]] }, // prettier-ignore
  ])
  const turned = structuredClone(page)
  xoayChuThich(page, false, 800, 600)
  expect(page.annotations).toMatchObject(all())
  for (const [width, height] of [[800, 600], [600, 800], [800, 600]] as const) xoayChuThich(turned, true, width, height) // prettier-ignore
  expect(turned.annotations).toMatchObject(all())
  const [x, y] = turnedPoint({ x: 5, y: 5, angle: 90 }, 3, 1)
  expect([x, y].map(Math.round)).toEqual([4, 8])
})

test('pictures keep their proportions, frames do not shrink below 6 points', () => {
  const picture = { kind: 'picture', x: 0, y: 0, w: 100, h: 50, src: '' } as const
  const frame = { kind: 'frame', x: 0, y: 0, w: 100, h: 50, ...look } as const
  const sized = (one: typeof picture | typeof frame, dx: number, dy: number) => {
    const copy = { ...one }
    resizeAnnotation(copy, one, dx, dy)
    return [copy.w, copy.h]
  }
  expect([sized(picture, 100, 0), sized(frame, -200, 10), sized(frame, 0, -90)]).toEqual([[200, 100], [6, 60], [100, 6]]) // prettier-ignore
})

test('the paper behind a signature goes, the ink stays', () => {
  // The darkest channels are 230, 193 and 20: clear, partly clear by 255 * 22 / 45 = 124.7, and
  // untouched.
  const pixels = new Uint8ClampedArray([250, 240, 230, 255, 200, 193, 210, 255, 20, 30, 150, 255])
  clearPaper(pixels)
  expect([pixels[3], pixels[7], pixels[11]]).toEqual([0, 125, 255])
})
