/*
 * Runs the editor's save against a test backend and compares what is stored afterwards. `start`
 * builds the backend, signs in an ordinary user and gives back readers for documents and approval
 * steps. The saving tests take a form from newForm or formOf, change it as a person would, and
 * hand it to saveDocument, sometimes after a colleague's change has been written straight into the
 * store. Two further tests cover which documents a revision may cite and how the fields of a form
 * are read from an annex.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { citableDocuments } from '#iso/documents/core/revision'
import { allDocs } from '#iso/page'
import type { Annex, IsoDocument } from '#records/iso-documents'
import { callFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { ALL } from '#utils/account/rights'
import { formOf, newForm } from './form'
import { saveDocument } from './save'

/**
 * An ordinary user of department "kt", so issuing directly is refused until a test grants more.
 */
const low = { uid: 'an', role: 'user', department: 'kt', hoTen: 'Nguyễn Văn An' } as const
/**
 * Takes documents by path. "binh" is there from the start, as the reviewer to whom a draft can be
 * sent.
 */
const start = async (documents: Record<string, object> = {}) => {
  const backend = await withBackend({ 'categoryPersonnel/binh': { username: 'binh' }, ...documents }, { as: low })
  publish({ currentUser: { ...low, id: 'an' } })
  // The list belongs to the module and outlives a test; it is emptied in place because other
  // modules hold the same array.
  allDocs.length = 0
  // Reads the present state on each call, and adds the id, which the seeded data lacks.
  const doc = (id: string) => ({ ...backend.documents.get<IsoDocument>(`isoDocuments/${id}`)!, id })
  const steps = (id: string) =>
    backend.documents
      .list('isoApprovalSteps', { where: [['documentId', '==', id]] })
      .map(({ data }) => data.step as string)
  return { ...backend, doc, steps }
}
const pdf = (name: string) => new File(['%PDF'], name, { type: 'application/pdf' })

test('a drafter writes a document, sends it, and nobody loses what two people change', async () => {
  const { documents, files, doc, steps } = await start()
  const form = newForm()
  // The spaces around the code are deliberate: it must be stored as "TT-KT-07".
  Object.assign(form, { docCode: ' TT-KT-07 ', title: 'Bón phân', pdf: pdf('bon phan.pdf'), requireSign: false })
  form.annexes.push({ id: 'a', code: 'BM-01', name: 'Sổ', file: pdf('so.pdf') })
  // The refused saves get copies with one field changed, so `form` itself stays fit for the save
  // that follows.
  await expect(saveDocument({ ...form, annexes: [{ id: 'b', code: 'x', name: '' }] })).rejects.toThrow(
    'thiếu mã hoặc tên',
  )
  await expect(saveDocument({ ...form, mode: 'direct' })).rejects.toThrow('Chỉ quản trị ISO')
  // newForm leaves the reviewer empty, which a draft allows and sending does not.
  await expect(saveDocument({ ...form, mode: 'submit' })).rejects.toThrow('Chọn người xem xét')
  await saveDocument(form)
  await saveDocument(form) // the answer was lost on its way
  const stored = doc(form.id)
  expect(stored).toMatchObject({ docCode: 'TT-KT-07', status: 'draft', createdBy: 'an', pdfFileName: 'bon phan.pdf' })
  expect(files.find(stored.attachments![0]!.filePath!)?.custom).toEqual({ by: 'an' })
  // Two saves of the same form leave one step, so a repeated save does not count as a second
  // creation.
  expect(steps(form.id)).toEqual(['create_draft'])

  // Taken before the colleague's changes below, so this form knows neither the new description nor
  // the second annex.
  const edit = formOf(stored)
  const theirs: Annex = { id: 'b', code: 'BM-02', name: 'Khác', fileUrl: '/b' }
  documents.update(`isoDocuments/${form.id}`, {
    description: 'Của người khác',
    attachments: [...stored.attachments!, theirs],
  })
  Object.assign(edit, { title: 'Bón phân vườn cây', mode: 'submit', reviewer: 'binh' })
  edit.annexes[0]!.name = 'Sổ bón phân'
  // Now both have changed the title, which makes this a conflict, unlike the description, which
  // just the colleague changed.
  documents.update(`isoDocuments/${form.id}`, { title: 'Bón phân vườn ươm' })
  const told = vi.fn()
  publish({ showToast: told }, 'instead')
  await saveDocument(edit)
  // The message may come after saveDocument has answered, so the test waits for it. It must name
  // the colleague's title beside the typed one.
  await vi.waitFor(() =>
    expect(told.mock.lastCall?.[0]).toContain('“Bón phân vườn ươm” (bạn nhập “Bón phân vườn cây”)'),
  )
  const sent = doc(form.id)
  // The typed title wins the conflict, and the colleague's description survives because this form
  // never touched it.
  expect(sent).toMatchObject({
    title: 'Bón phân vườn cây',
    description: 'Của người khác',
    status: 'review',
    pendingFor: 'binh',
  })
  // Annexes are merged one by one: the first has the new name from this form, the second is the
  // one the colleague added.
  expect(sent.attachments!.map(({ name }) => name)).toEqual(['Sổ bón phân', 'Khác'])
  expect(steps(form.id).sort()).toEqual(['create_draft', 'submit_review', 'update'])

  // `stored` still says draft while the document is now in review, so a form opened from it comes
  // too late.
  await expect(saveDocument({ ...formOf(stored), title: 'Muộn' })).rejects.toThrow('vừa được chuyển bước')
  // The editor's own check is not run here; the refusal comes from the save.
  await expect(saveDocument({ ...newForm(), docCode: 'TT-KT-07', title: 'Trùng' })).rejects.toThrow(
    'đã có trong hệ thống',
  )
})

test('what is corrected in a document in force stays when its revision is issued', async () => {
  const form = (id: string, name: string): Annex => ({ id, code: id, name, type: 'form', fileUrl: `/${id}` })
  const document = { docCode: 'TT-01', title: 'Bón phân', currentVersion: '00', attachments: [form('a', 'Sổ')] }
  const { documents, doc } = await start({
    'isoDocuments/d': { ...document, status: 'active', distributionMode: 'none' },
    'isoDocuments/d_01': {
      ...document,
      title: 'Bón phân hữu cơ',
      currentVersion: '01',
      status: 'approved',
      revisionOfDocId: 'd',
      distributionMode: 'none',
    },
  })
  // The right is needed on both sides: the role in the stored record and the permissions held in
  // the page.
  documents.update('categoryPersonnel/an', { role: 'admin' })
  Permissions.take([ALL])
  const edit = formOf(doc('d'))
  edit.annexes.push(form('b', 'Sổ mới'))
  await saveDocument({ ...edit, title: 'Bón phân vườn cây', distributionMode: 'all' })
  // The revision keeps the title it had already changed. It takes over the distribution mode,
  // where it still agreed with the document in force, and gains the new annex "b".
  expect(doc('d_01')).toMatchObject({
    title: 'Bón phân hữu cơ',
    currentVersion: '01',
    status: 'approved',
    distributionMode: 'all',
    attachments: [{ id: 'a' }, { id: 'b', name: 'Sổ mới' }],
  })
})

test('an imported document goes to the level of the kind that it is corrected to', async () => {
  const { doc } = await start({
    'isoDocuments/d': {
      docCode: 'TT-01',
      title: 'Bón phân',
      type: 'workinstruction',
      level: 3,
      status: 'draft',
      createdBy: 'an',
    },
  })
  // Just the kind is changed; the level has to move from 3 to 2 with it.
  await saveDocument({ ...formOf(doc('d')), type: 'dept_procedure' })
  expect(doc('d')).toMatchObject({ type: 'dept_procedure', level: 2 })
})

test('a revision cites neither its own document, whose code its file bears, nor another revision', () => {
  const docs = [{ id: 'd' }, { id: 'd_01', revisionOfDocId: 'd' }, { id: 'e' }, { id: 'e_01', revisionOfDocId: 'e' }]
  // For "d_01", its own document "d", the revision itself and the other revision "e_01" drop out,
  // which leaves "e".
  expect(citableDocuments(docs as IsoDocument[], 'd_01')).toEqual([{ id: 'e' }])
})

test('the fields of a form are read from the file of an annex', async () => {
  const { files } = await start({
    'isoDocuments/d': {
      attachments: [
        { id: 'a', filePath: 'iso/d/attachments/a/x.xlsx', fileType: 'xlsx' },
        { id: 'b', filePath: 'hsms/x.xlsx', fileType: 'xlsx' },
      ],
    },
  })
  const { utils, write } = await import('@e965/xlsx')
  const book = utils.book_new()
  // A title, a label ending in a colon, and a row of table headings: the three things to be told
  // apart.
  const rows = [['SỔ THEO DÕI NHIỆT ĐỘ'], ['Ngày áp dụng:'], ['STT', 'Giờ đo', 'Nhiệt độ (°C)', 'Người đo']]
  utils.book_append_sheet(book, utils.aoa_to_sheet(rows))
  await files.put(
    'iso/d/attachments/a/x.xlsx',
    write(book, { type: 'buffer' }) as Uint8Array,
    'application/octet-stream',
  )
  // The file of annex "b" exists, so its refusal below cannot come from a missing file; its path
  // lies outside the folder of document "d".
  await files.put('hsms/x.xlsx', 'x', 'text/plain')
  const { schema } = await callFunction<{ schema: { headerFields: object[]; tableColumns: object[] } }>(
    'isoAnalyzeFormTemplate',
    { docId: 'd', attId: 'a' },
  )
  // The label loses its colon, and its name is made without accents or spaces.
  expect(schema.headerFields).toEqual([{ name: 'ngayApDung', label: 'Ngày áp dụng', type: 'date' }])
  // Four headings give three columns: the running number "STT" is left out, and the kinds follow
  // from the wording of the others.
  expect(schema.tableColumns).toMatchObject([{ type: 'time' }, { type: 'number' }, { label: 'Người đo', type: 'text' }])
  await expect(callFunction('isoAnalyzeFormTemplate', { docId: 'd', attId: 'b' })).rejects.toThrow('Không tìm thấy')
})
