// The words of a PDF page from its single letters. Where a font lacks letters, many files write a line without them and put
// them into its gaps afterwards: in the order of the file, "Luật" would read "Lu t" and, at the end of the line, "ậ".
import type { PDFPageProxy } from 'pdfjs-dist'
import type { TextPiece } from './pdf-text'

/**
 * Six numbers, as PDF writes them: a, b, c, d for scale and turn, e and f for the shift. An empty
 * one counts as the identity, because `times` fills in what is absent.
 */
type Matrix = readonly number[]

interface Letter {
  str: string
  matrix: Matrix
  x: number
  y: number
  width: number
  size: number
}

/**
 * A point goes through the second matrix first, then through the first: [2, 0, 0, 2, 10, 0] times
 * a shift by 5 gives [2, 0, 0, 2, 20, 0]. Swapping the two would move letters elsewhere.
 */
const times = (
  [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0]: Matrix,
  [g = 1, h = 0, i = 0, j = 1, k = 0, l = 0]: Matrix,
) => [a * g + c * h, b * g + d * h, a * i + c * j, b * i + d * j, a * k + c * l + e, b * k + d * l + f] as const

/**
 * Half of the larger size is allowed, so a raised sign stays in its line: at size 10, baselines 5
 * apart are one line, 6 apart are two.
 */
const sameLine = (one: { y: number; size: number }, other: { y: number; size: number }) =>
  Math.abs(one.y - other.y) <= 0.5 * Math.max(one.size, other.size)

const placed = ({ str = '', transform = [], width = 0 }: TextPiece) => {
  const [, , , scale = 0, x = 0, y = 0] = transform
  return { str, x, y, end: x + width, size: Math.abs(scale) }
}

/** Does a text begin inside the line that stands already? */
export function fillsGaps(items: readonly TextPiece[]) {
  let line: ReturnType<typeof placed> | undefined
  for (const item of items) {
    const piece = placed(item)
    if (!piece.str.trim()) continue
    // For a line from 0 to 100 at size 10, a piece beginning at 40 fills a gap, while one at 98
    // only lengthens the line: an overlap of up to 0.3 of the size is tolerated.
    if (!line || !sameLine(line, piece)) line = piece
    else if (piece.x > line.x && piece.x < line.end - 0.3 * piece.size) return true
    else line = { ...line, x: Math.min(line.x, piece.x), end: Math.max(line.end, piece.end) }
  }
  return false
}

/** What the page's drawing writes, letter by letter, in the order of the file. */
async function lettersOf(page: PDFPageProxy) {
  const { OPS } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const { fnArray, argsArray } = await page.getOperatorList()
  const letters: Letter[] = []
  // What save and restore cover. The text matrix and the pen below stay outside of it.
  let state = { ctm: [1, 0, 0, 1, 0, 0] as Matrix, size: 0, between: 0, blank: 0, stretch: 1, leading: 0, rise: 0 }
  const kept: (typeof state)[] = []
  let text: Matrix = []
  let [x, y, lineX, lineY] = [0, 0, 0, 0]
  // Counts from the start of the line, not from the pen, which has moved on with the letters.
  const move = (right: number, up: number) => {
    x = lineX += right
    y = lineY += up
  }
  const begin = (matrix: Matrix) => {
    text = [...matrix]
    x = y = lineX = lineY = 0
  }
  // A restore without a matching save keeps the present state.
  const restore = () => (state = kept.pop() ?? state)

  function write(glyphs: readonly (number | { unicode: string; width: number; isSpace: boolean } | null)[]) {
    const { ctm, size, between, blank, stretch, rise } = state
    for (const glyph of glyphs) {
      // A number between glyphs shifts the pen back in thousandths of the size: 200 at size 10 is
      // 2 to the left.
      if (typeof glyph === 'number') x -= (glyph / 1000) * size * stretch
      if (!glyph || typeof glyph === 'number') continue
      const width = (glyph.width / 1000) * size * stretch
      const matrix = times(times(ctm, text), [size * stretch, 0, 0, size, x, y + rise])
      // Where the letter ends on the page; the distance to its start is the width in page units,
      // after all scaling.
      const right = times(times(ctm, text), [1, 0, 0, 1, x + width, y + rise])
      const letter = { matrix, x: matrix[4], y: matrix[5], width: right[4] - matrix[4], size: Math.abs(matrix[3]) }
      // Blanks are not kept, but they still move the pen below; `wordsOf` finds the words by the
      // gaps.
      if (glyph.unicode.trim()) letters.push({ ...letter, str: glyph.unicode })
      x += width + (between + (glyph.isSpace ? blank : 0)) * stretch
    }
  }

  const steps: Record<number, (args: never) => unknown> = {
    // A copy, since the steps below change `state` in place and would spoil the saved one.
    [OPS.save]: () => kept.push({ ...state }),
    [OPS.restore]: restore,
    [OPS.transform]: (matrix: number[]) => (state.ctm = times(state.ctm, matrix)),
    [OPS.paintFormXObjectBegin]: ([matrix]: (Matrix | null)[]) => {
      kept.push({ ...state })
      if (matrix) state.ctm = times(state.ctm, [...matrix])
    },
    [OPS.paintFormXObjectEnd]: restore,
    [OPS.beginText]: () => begin([]),
    [OPS.setTextMatrix]: ([matrix]: Matrix[]) => begin(matrix!),
    [OPS.moveText]: ([right, up]: number[]) => move(right!, up!),
    [OPS.setLeadingMoveText]: ([right, up]: number[]) => {
      state.leading = up!
      move(right!, up!)
    },
    // Stored negative, so that `nextLine` can add it as it is: a leading of 12 moves 12 down.
    [OPS.setLeading]: ([leading]: number[]) => (state.leading = -leading!),
    [OPS.nextLine]: () => move(0, state.leading),
    [OPS.setFont]: ([, size]: [string, number]) => (state.size = size),
    [OPS.setCharSpacing]: ([between]: number[]) => (state.between = between!),
    [OPS.setWordSpacing]: ([blank]: number[]) => (state.blank = blank!),
    [OPS.setHScale]: ([percent]: number[]) => (state.stretch = percent! / 100),
    [OPS.setTextRise]: ([rise]: number[]) => (state.rise = rise!),
    [OPS.showText]: ([glyphs]: Parameters<typeof write>) => write(glyphs),
  }
  // Operators without a step, such as those for lines and pictures, are passed over.
  for (const [at, step] of fnArray.entries()) steps[step]?.((argsArray[at] ?? []) as never)
  return letters
}

/** The words of the page, each line from left to right. */
export async function wordsOf(page: PDFPageProxy): Promise<TextPiece[]> {
  // Only neighbours in the file's order are gathered, each compared with the first letter of the
  // line, so small shifts cannot add up.
  const lines: Letter[][] = []
  for (const letter of await lettersOf(page)) {
    const line = lines.at(-1)
    if (line && sameLine(line[0]!, letter)) line.push(letter)
    else lines.push([letter])
  }
  return lines.flatMap((line) => {
    const words: (Letter & { end: number })[] = []
    for (const letter of line.sort((one, other) => one.x - other.x)) {
      const word = words.at(-1)
      // At size 10 a letter up to 1.5 behind the word still belongs to it.
      const near = 0.15 * letter.size
      const end = letter.x + letter.width
      if (!word || letter.x - word.end > near) words.push({ ...letter, end })
      // Letters that are written twice, a little apart, look bold.
      else if (!word.str.endsWith(letter.str) || end - word.end > 0.5 * letter.width) {
        // With a width of 5, a copy 0.3 further right adds only 0.3 and is dropped, while the
        // second "l" of "ll" adds about 5 and stays.
        word.str += letter.str
        word.end = end
      }
    }
    // A word stands where its first letter does. No blanks are written here: `pdfItemsToText` adds
    // them from the gaps, and ends the line at `hasEOL`.
    return words.map(({ str, matrix, x, end, size }, at) => ({
      str,
      transform: matrix,
      width: end - x,
      height: size,
      hasEOL: at === words.length - 1,
    }))
  })
}
