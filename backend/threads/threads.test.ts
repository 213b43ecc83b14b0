// Files that people sent, opened in real threads.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, onTestFinished, test } from 'vitest'
import { layoutsOf } from '#backend/assistant/template-books'
import { harvestByDay } from '#backend/sanluong/jobs/yield-reckoning'
import { startBackend } from '#backend/server'
import { newWorkbook, workbookBytes } from '#utils/papers/excel'
import { askedBy, Overrun } from './index'

test('a workbook that takes all memory ends its thread, and others get their answers meanwhile', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'threads-'))
  const backend = await startBackend({ dataDir, timers: false, identity: { cheapHash: true } })
  onTestFinished(async () => {
    await backend.close()
    rmSync(dataDir, { recursive: true, force: true })
  })
  const book = await newWorkbook()
  book.addWorksheet('Ngày').addRows([
    ['Đội', 'Tổng'],
    ['Veloa', 3],
  ])
  const honest = new Uint8Array(await workbookBytes(book))
  const parts = unzipSync(honest)
  const name = 'xl/worksheets/sheet1.xml'
  const merged = '</sheetData><mergeCells count="1"><mergeCell ref="A1:XFD1048576"/></mergeCells>'
  const evil = zipSync({ ...parts, [name]: strToU8(strFromU8(parts[name]!).replace('</sheetData>', merged)) })
  const read = (file: Uint8Array) =>
    layoutsOf({ base64: Buffer.from(file).toString('base64'), wanted: '', file: '', teams: [] })

  const refused = expect(read(evil)).rejects.toThrow(Overrun)
  expect((await read(honest))?.names).toEqual(['Ngày'])
  expect((await fetch(`${backend.url}/nothing`)).status).toBe(404)
  await refused
})

test('a hundred questions of one person leave a thread to all others', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'threads-'))
  const backend = await startBackend({ dataDir, timers: false, identity: { cheapHash: true } })
  onTestFinished(async () => {
    await backend.close()
    rmSync(dataDir, { recursive: true, force: true })
  })
  const ended: string[] = []
  const ask = (uid: string) =>
    askedBy(uid, () => harvestByDay(backend, { from: '2026-01-01', to: '2026-12-31' })).then(() => ended.push(uid))
  await Promise.all([ask('an'), ask('an'), ask('binh')]) // a thread takes longer to start than to answer
  ended.length = 0
  await Promise.all([...Array.from({ length: 20 }, () => ask('an')), ask('binh')])
  expect(ended.indexOf('binh')).toBeLessThan(10)
})
