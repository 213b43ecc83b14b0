// The workbook of delivery notes.
import { expect, it, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { ExportService } from '#utils/papers/export-service'
import { allNotes, exportDeliveries, loadDeliveries, type StoredNote } from './deliveries'

it('has the notes that are older than those of the page, the newest first', async () => {
  // One note a minute, so a higher number is newer; odd ones are latex.
  const noteOf = (at: number) => ({
    deliveryNo: `G${at}`,
    materialType: at % 2 ? 'latex' : 'coagulum',
    createdAt: new Date(Date.UTC(2026, 0, 1, 0, at)),
  })
  // Ten notes more than the page holds, so the export has to read the rest.
  await withBackend(Object.fromEntries(Array.from({ length: 110 }, (_, at) => [`rubberDeliveries/${at}`, noteOf(at)])))
  await loadDeliveries()
  expect(allNotes()).toHaveLength(100)
  const toExcel = vi.spyOn(ExportService, 'toExcel').mockResolvedValue()
  await exportDeliveries((all) => all.filter(({ materialType }) => materialType === 'latex'))
  const numbers = toExcel.mock.calls[0]![0].data!.map((note) => (note as StoredNote).deliveryNo)
  toExcel.mockRestore()
  // 109, 107 and so on down to 1: 55 latex notes, though the page alone has only 50.
  expect(numbers).toEqual(Array.from({ length: 55 }, (_, at) => `G${109 - 2 * at}`))
  // The older notes stay, without doubling the first 100.
  expect(allNotes()).toHaveLength(110)
})
