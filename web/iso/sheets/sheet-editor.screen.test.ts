/*
 * Opens the sheet editor on a small workbook made in memory, lets another record take the proposed
 * code while the dialog is open, then saves and checks both the message and the code that was
 * stored. The stored file is mocked and the backend is the testing one. `allDocs`, `allRecords`
 * and `loaded` are state shared between modules, so the test sets them before the editor reads
 * them.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { allDocs, allRecords, loaded } from '#iso/page'
import type { IsoDocument } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import { addSheet, newWorkbook, workbookBytes } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { openSheetEditor } from './sheet-editor'

vi.mock('#iso/viewers/stored-file', () => ({
  async fetchStored() {
    const book = await newWorkbook()
    addSheet(book, { name: 'Phiếu', rows: [['Số xe']] })
    return new Response((await workbookBytes(book)) as BodyInit)
  },
}))

test('who fills in a workbook hears that its code has gone to a colleague meanwhile', async () => {
  const file = { fileUrl: '/a', filePath: 'a', fileName: 'a.xlsx' }
  const doc: IsoDocument = {
    id: 'd',
    docCode: 'TT-01',
    status: 'active',
    attachments: [{ id: 'a', code: 'BM-06', name: 'Phiếu', ...file }],
  }
  const { documents } = await withBackend({ 'isoDocuments/d': doc }, { as: { uid: 'an', role: 'user' } })
  publish({ currentUser: { id: 'an' } })
  // An earlier file may have left a document with this id.
  allDocs.splice(0, Infinity, doc)
  allRecords.length = 0
  // With the records counted as loaded, saving asks for a code again even though the field is
  // already filled.
  loaded.add('records')
  await openSheetEditor({ ...file, docId: 'd', attachmentId: 'a' })
  drawNow()
  const code = document.querySelector<HTMLInputElement>('#modalSheetEditor input')!.value
  allRecords.push({ id: 'theirs', documentId: 'd', recordCode: code })
  document.querySelector<HTMLElement>('#modalSheetEditor .modal-footer .btn-primary')!.click()
  await vi.waitFor(() => expect(document.body.textContent).toContain(`Mã ${code} vừa có người dùng`), 10_000)
  expect(documents.list<IsoRecord>('isoRecords')[0]!.data.recordCode).toMatch(/_002$/)
})
