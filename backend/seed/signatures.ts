// Signatures of the sample company's people and its stamp, drawn stroke by stroke.
import { png } from '#backend/png'
import { type CompanyStamp, USER_SIGNATURES, type UserSignature } from '#records/signing'
import { accounts, type SampleRecords } from './index'

type Point = [x: number, y: number]

/** Lines of a colour on a transparent ground, as a PNG. */
function drawing(width: number, height: number, [red, green, blue]: number[], pen: number, lines: Point[][]): string {
  // Cuts each segment into steps of at most one pixel, so the pen leaves no gaps: (0, 0) to (3, 4)
  // gives five dots. The end of a segment is left to the next one, and two equal points give no
  // dot, hence no division by zero.
  const dots = lines.flatMap((line) =>
    line.slice(1).flatMap(([x2, y2], at) => {
      // `at` counts from the second point on, so `line[at]` is the point before.
      const [x1, y1] = line[at]!
      const steps = Math.ceil(Math.hypot(x2 - x1, y2 - y1))
      return Array.from({ length: steps }, (_, step): Point => {
        return [x1 + ((x2 - x1) * step) / steps, y1 + ((y2 - y1) * step) / steps]
      })
    }),
  )
  // A byte stands ahead of each row's pixels, the filter type in PNG, where zero means none;
  // zeroed pixels are transparent. At width 360 a row takes 1441 bytes.
  const rows = Buffer.alloc(height * (1 + width * 4))
  for (const [x0, y0] of dots)
    for (let y = Math.max(0, Math.floor(y0 - pen)); y <= Math.min(height - 1, y0 + pen); y++)
      for (let x = Math.max(0, Math.floor(x0 - pen)); x <= Math.min(width - 1, x0 + pen); x++) {
        const at = y * (1 + width * 4) + 1 + x * 4
        // Full ink up to `pen - 1` from the dot, then fading to nothing at `pen`: with 2.6, a
        // pixel 2.1 away gets about half.
        const ink = Math.round(255 * Math.max(0, Math.min(1, pen - Math.hypot(x - x0, y - y0))))
        // Neighbouring dots overlap, so the stronger ink stays; otherwise the faint rim of one dot
        // would rub out the core of another.
        if (ink > rows[at + 3]!) rows.set([red!, green!, blue!, ink], at)
      }
  return png(width, height, rows, true).toString('base64')
}

/** Loops across the paper, another hand for each person. */
function signature(hand: number) {
  const line = Array.from({ length: 240 }, (_, at): Point => {
    const t = at / 239
    // The fast swing shrinks from 38 to 16 and the slow one adds at most 10, so y stays within 14
    // and 110 on paper 124 high.
    const swing = Math.sin(t * (21 + hand * 3)) * (38 - 22 * t) + Math.sin(t * 9 + hand) * 10
    return [24 + t * 300 + Math.cos(t * (21 + hand * 3)) * 16, 62 - swing]
  })
  return drawing(360, 124, [24, 46, 130], 2.2, [
    line,
    [
      [40, 108],
      [300, 96 - hand * 4],
    ],
  ])
}

const circle = (radius: number) =>
  Array.from({ length: 91 }, (_, at): Point => {
    // 45 steps make half a turn, so point 90 falls on point 0 and closes the ring.
    const angle = (at / 45) * Math.PI
    return [110 + radius * Math.sin(angle), 110 + radius * Math.cos(angle)]
  })
const star = Array.from({ length: 6 }, (_, at): Point => {
  // Steps of 144 degrees join every second corner of a pentagon; after five of them, two full
  // turns, the star is closed.
  const angle = (at * 4 * Math.PI) / 5
  return [110 + 40 * Math.sin(angle), 110 - 40 * Math.cos(angle)]
})

export function sample(): SampleRecords {
  const stamp: CompanyStamp = {
    imageBase64: drawing(220, 220, [200, 24, 32], 2.6, [circle(104), circle(98), circle(62), star]),
    mimeType: 'image/png',
  }
  const records: SampleRecords = { 'appConfig/companyStamp_hanhchinh': stamp }
  // The place in this list is the hand, so moving a name changes its signature.
  for (const [hand, uid] of ['admin', 'vanphong', 'sanxuat', 'kiemnghiem', 'doitruong'].entries())
    records[`${USER_SIGNATURES}/${uid}`] = {
      signatureImageBase64: signature(hand),
      mimeType: 'image/png',
      uid,
      userName: accounts[uid]?.hoTen,
      updatedAt: new Date(),
    } satisfies UserSignature
  return records
}
