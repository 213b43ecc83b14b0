/*
 * Builds small PDFs in memory, sets them as the shared `editor.sources`, runs `buildPdf` over
 * hand-made pages and opens the result again to see what was written. The first test measures
 * wording, position and direction of text as a reader of the turned page would see them. The
 * second compares file sizes and looks for text that strayed between copies of one page.
 * `fontSource.read`, set in the first test, stays set for the second, which writes text too.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { fontSource } from '#utils/papers/pdf'
import { savePdf } from '#utils/papers/pdf-changing'
import { openPdf, pageTexts } from '#utils/papers/pdf-reading'
import type { TextPiece } from '#utils/papers/pdf-text'
import { xoayChuThich } from './core/annotations'
import { buildPdf } from './save'
import { editor, type EditedPage } from './state'

test('text typed on a turned page is written upright on the same spot, with composed letters', async () => {
  fontSource.read = (address) => readFile(`web/public${address}`)
  const { degrees, PDFDocument } = await import('@cantoo/pdf-lib')
  const source = await PDFDocument.create()
  source.addPage([600, 800])
  source.addPage([600, 800]).setRotation(degrees(90))
  const bytes = await savePdf(source)
  const document = await openPdf(bytes)
  editor.sources = [{ name: 'a.pdf', bytes, document, pages: [await document.getPage(1), await document.getPage(2)] }]
  const wording = 'Đã ký'.normalize('NFD')
  const text = () => ({
    kind: 'text' as const,
    x: 50,
    y: 100,
    fontSize: 20,
    colour: '#ff0000',
    isBold: true,
    text: `\n${wording}`,
  })
  const page = (pageOfSource: number, rotation: number): EditedPage => ({
    id: pageOfSource,
    source: 0,
    pageOfSource,
    rotation,
    annotations: [text()],
    isTicked: false,
  })
  // Here the text was placed before the turn, so it turns with the paper and should end up reading
  // downwards.
  const turnedLater = page(0, 0)
  xoayChuThich(turnedLater, true, 600, 800)
  turnedLater.rotation = 90
  const made = await openPdf(await buildPdf([page(0, 0), page(0, 90), page(1, 0), page(1, 270), turnedLater]))

  const seen = []
  for (let number = 1; number <= made.numPages; number++) {
    const one = await made.getPage(number)
    const view = one.getViewport({ scale: 1 })
    const { items } = await one.getTextContent()
    const words = items as TextPiece[]
    // The first two numbers of the text matrix give the writing direction, the last two the
    // starting point.
    const [a = 0, b = 0, , , x = 0, y = 0] = words[0]!.transform!
    const [from, to] = [view.convertToViewportPoint(x, y), view.convertToViewportPoint(x + a, y + b)]
    const angle = Math.round((Math.atan2(to[1]! - from[1]!, to[0]! - from[0]!) * 180) / Math.PI)
    seen.push([words.map(({ str }) => str).join(''), view.rotation, angle, ...from.map(Math.round)])
  }
  const composed = wording.normalize('NFC')
  // The second line's baseline: 100 + 20 × 2.08 = 141.6, rounded to 142. On the page turned later,
  // (50, 142) becomes (800 - 142, 50).
  const baseline = Math.round(100 + 20 * (0.9 + 1.18))
  expect(seen).toEqual([
    [composed, 0, 0, 50, baseline],
    [composed, 90, 0, 50, baseline],
    [composed, 90, 0, 50, baseline],
    [composed, 0, 0, 50, baseline],
    [composed, 90, 90, 800 - baseline, 50],
  ])
})

test('pages of one document bring its pictures along once, and a page that comes twice is drawn on by itself', async () => {
  const { PDFDocument } = await import('@cantoo/pdf-lib')
  const source = await PDFDocument.create()
  const noise = new Uint8Array(30_000).map((_, at) => (at * at * 31) % 251)
  const letterhead = source.context.register(source.context.flateStream(noise))
  // The five pages refer to one and the same stream, so a copy that kept them apart would hold it
  // five times.
  for (let page = 0; page < 5; page++) source.addPage().node.newXObject('Head', letterhead)
  const bytes = await savePdf(source)
  const document = await openPdf(bytes)
  const pages = await Promise.all([1, 2, 3, 4, 5].map((number) => document.getPage(number)))
  editor.sources = [{ name: 'a.pdf', bytes, document, pages }]
  const page = (pageOfSource: number, text = ''): EditedPage => ({
    id: pageOfSource,
    source: 0,
    pageOfSource,
    rotation: 0,
    annotations: text ? [{ kind: 'text', x: 50, y: 100, fontSize: 20, colour: '#ff0000', isBold: false, text }] : [],
    isTicked: false,
  })
  // Without text no font is embedded, so the two sizes differ by pages and picture alone.
  expect((await buildPdf([4, 1, 2, 3, 0].map((number) => page(number)))).length).toBeLessThan(1.2 * bytes.length)
  expect(await pageTexts(await buildPdf([page(1, 'Một'), page(0), page(1), page(1, 'Hai')]))).toEqual([
    'Một',
    '',
    '',
    'Hai',
  ])
})
