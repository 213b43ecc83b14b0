/*
 * Runs the registry against a test backend and checks what ends up stored, for folders, filing by
 * code and the import from a spreadsheet. Tests that need the backend call start, which fills it,
 * sets the user and waits until the mirrored lists have arrived; the others call the pure
 * functions with their own data. The lists, the loaded marks and the user are shared by the whole
 * module, so a test has to set or empty what it relies on. Writes reach the lists only through the
 * subscriptions, so steps that build on an earlier write wait for it first.
 */
import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { subscribeDocs, subscribeFolders } from '#iso/mirrors'
import { allFolders, docOf, loaded } from '#iso/page'
import type { IsoDocument, IsoFolder } from '#records/iso-documents'
import { publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { byParent, codePrefix, nameProblem } from './core/folders'
import { documentIn, problemsOf, rowsOf, withKeys } from './core/import'
import { activeColumns, registryColumns, sheetOf } from './exports'
import { docTexts, isShown } from './filters'
import { addFolder, deleteFolder, fileByPrefix, fileDocument, folderOf, moveFolder, nameFolder } from './folders'
import { importRows } from './import-dialog'
import { openBranch } from './open-nodes'
import { documentGroupLabel } from './table'
import { treeView } from './tree'

/**
 * An ordinary user of department 'kt', without any ISO role, so that the limits by department are
 * really put to the test.
 */
const low = { uid: 'an', role: 'user', department: 'kt', hoTen: 'Nguyễn Văn An' } as const
const branch = { level: 2, deptKey: 'kt' }
const folder = (name: string, more: Partial<IsoFolder> = {}) => ({ name, ...branch, parentId: '', ...more })
/**
 * Lies on level 2 of 'kt', the same branch as the folders made by folder(); the tests change one
 * field at a time to move it out of reach.
 */
const plan = { docCode: 'KH-KT-01', type: 'dept_procedure', department: 'kt', status: 'active', createdBy: 'binh' }

async function start(documents: Record<string, object>, as: object = low) {
  const backend = await withBackend(documents, { as: { ...low, ...as } })
  publish({ currentUser: { ...low, ...as, id: 'an' } })
  await Permissions.loadRights() // another file's administrator may have been here
  // Marks left by an earlier test would satisfy the wait below before this test's data has come.
  loaded.clear()
  subscribeDocs()
  subscribeFolders()
  // Two marks, for documents and for folders: the folder actions refuse to work until both are
  // there.
  await vi.waitFor(() => expect(loaded.size).toBe(2), 5000)
  return backend
}
const until = (check: () => void) => vi.waitFor(check, 5000)

test('folders hold documents that the tree does not show, and never lie in themselves', async () => {
  const { documents } = await start({
    'isoFolders/a': folder('Kế hoạch'),
    'isoFolders/b': folder('Năm 2026', { parentId: 'a' }),
    'isoFolders/c': folder('Cũ'),
    'isoDocuments/draft': { ...plan, status: 'draft', folderId: 'c' },
    'isoDocuments/revision': { ...plan, status: 'draft', revisionOfDocId: 'one', folderId: 'b' },
    'isoDocuments/moved': { ...plan, department: 'hc', folderId: 'b' }, // where nobody of `kt` can take it out
    'isoDocuments/raised': { ...plan, type: 'workinstruction', folderId: 'b' }, // it stands on another level now
    'isoDocuments/one': plan,
  })
  // Looked up at each use, because a folder held from before a rename could still carry the old
  // name.
  const at = (id: string) => folderOf(id)!
  // b lies in a, so this would put a inside its own child.
  await expect(moveFolder(at('a'), 'b')).rejects.toThrow('chính nó')
  await expect(deleteFolder(at('a'))).rejects.toThrow('Thư mục còn 1 thư mục con — chuyển hết')
  // The only document in c is a draft, which the tree does not show but which still blocks the
  // deletion.
  await expect(deleteFolder(at('c'))).rejects.toThrow('Thư mục còn 1 tài liệu')
  await expect(addFolder({ level: 2, deptKey: 'hc' }, '', 'Khác')).rejects.toThrow('phòng ban của mình')
  // Differs from 'Kế hoạch' only in spaces and capitals, which is not enough to be another name.
  await expect(addFolder(branch, '', ' kế hoạch ')).rejects.toThrow('Đã có thư mục cùng tên')
  // 121 letters, one more than allowed.
  await expect(nameFolder(at('c'), 'x'.repeat(121))).rejects.toThrow('tối đa 120')
  await nameFolder(at('c'), 'Năm 2026') // another place: the same name is free there
  await until(() => expect(at('c').name).toBe('Năm 2026'))
  // c now bears the name of b, which lies in a, so the two would stand side by side under one
  // name.
  await expect(moveFolder(at('c'), 'a')).rejects.toThrow('đổi tên trước')
  // Three documents carry the id of b, yet it can be deleted: one is a revision, one belongs to
  // 'hc' and one stands on level 3, so none of them counts as lying in it.
  await deleteFolder(at('b'))
  await until(() => expect(allFolders).toHaveLength(2))

  // The document had no folder before, which is why the comment in its history starts from
  // '(gốc)'.
  await fileDocument(docOf('one')!, 'a')
  expect(documents.get('isoDocuments/one')).toMatchObject({ folderId: 'a', updatedBy: 'an' })
  expect(documents.list('isoApprovalSteps')[0]!.data).toMatchObject({
    step: 'move_folder',
    comment: 'Chuyển thư mục: (gốc) → Kế hoạch',
  })
})

test('folders of a department without documents in force stand in the tree of who may delete them', async () => {
  await start({ 'isoFolders/a': folder('Cũ'), 'isoFolders/b': folder('Của người khác', { deptKey: 'hc' }) })
  // Both branches are opened, so the missing folder of 'hc' is due to the rights and not to a
  // closed node.
  for (const deptKey of ['kt', 'hc']) openBranch({ level: 2, deptKey })
  const box = document.createElement('div')
  // No documents are given, so whatever appears can come only from the folders.
  render(treeView([]), box)
  expect(box.textContent).toContain('Cũ')
  expect(box.textContent).not.toContain('Của người khác')
})

test('unfiled documents go into folders by the letters of their codes; what exists is used again', async () => {
  // a and f belong to KH and b to QĐ. c has no letters at the start of its code, d has expired and
  // e is of another department, so these three stay where they are.
  const { documents } = await start({
    'isoFolders/mine': folder(' kế HOẠCH'),
    'isoDocuments/a': plan,
    'isoDocuments/b': { ...plan, docCode: 'QĐ-KT-01', status: 'draft' },
    'isoDocuments/c': { ...plan, docCode: '12-KT' },
    'isoDocuments/d': { ...plan, status: 'expired' },
    'isoDocuments/e': { ...plan, department: 'hc' },
    'isoDocuments/f': { ...plan, folderId: 'gone' },
  })
  const count = { filed: 0, made: 0 }
  await fileByPrefix(branch, count)
  // a and f go into the existing folder, whose spaces and capitals do not matter, and b into a new
  // one: three filed, one made.
  expect(count).toEqual({ filed: 3, made: 1 })
  const places = documents.list<IsoDocument>('isoDocuments').map(({ id, data }) => [id, data.folderId])
  // Built as fileByPrefix does it, from level, department and prefix; a change of that pattern
  // there has to be followed here.
  const made = 'auto-2-kt-QĐ'
  expect(Object.fromEntries(places)).toEqual({
    a: 'mine',
    b: made,
    f: 'mine',
    c: undefined,
    d: undefined,
    e: undefined,
  })
  expect(documents.get(`isoFolders/${made}`)).toMatchObject({ name: 'Quy định', autoPrefix: 'QĐ', parentId: '' })
})

test('no folder is lost when its parent has gone, or when two were put into each other', () => {
  const one = (id: string, parentId: string) => ({ id, ...folder(id, { parentId }) })
  // a and b name each other as parent, so both are put at the top. c does too, as its parent is
  // unknown, while d stays under c.
  const places = byParent([one('a', 'b'), one('b', 'a'), one('c', 'gone'), one('d', 'c')])
  expect([...places].map(([place, list]) => [place, list.map(({ id }) => id)])).toEqual([
    ['', ['a', 'b', 'c']],
    ['c', ['d']],
  ])
  expect(nameProblem([one('a', '')], '', 'A', 'a')).toBe('')
  // Small letters are raised, and without a hyphen after the letters, as in 'KH01', there is no
  // prefix.
  expect(['KH-01', 'qđ-KT-1', '12-KT', 'KH01', undefined].map(codePrefix)).toEqual(['KH', 'QĐ', '', '', ''])
})

test('the registry is searched without accents, also by annexes, and exported whole', () => {
  const standards = ['9001', '14001', '50001', '17025', 'PEFC']
  const annex = { id: 'x', code: 'BM-07', name: 'Sổ theo dõi' }
  const docs = [
    { id: '1', docCode: 'KH-01', title: 'Quy trình bón phân', status: 'active', standards, attachments: [annex] },
    { id: '2', docCode: '7', title: 'Cạo mủ', status: 'active', standards: ['9001'], level: 3 },
    { id: '3', docCode: 'KH-03', title: 'Quy trình nháp', status: 'draft', standards },
  ] as IsoDocument[]
  // Folders of the tests before are still in the shared list and could have a say in what is
  // found.
  allFolders.length = 0
  const shown = (search: string, standard = '') =>
    docs.filter((doc) => isShown(doc, { search, standard, department: '', level: '' })).map(({ id }) => id)
  // The draft is found as well: isShown does not look at the status, which is left to its callers.
  expect(shown('quy trinh')).toEqual(['1', '3'])
  // One word comes from the code of the annex and the other from its name, so a search may combine
  // the two.
  expect(shown('bm-07 so')).toEqual(['1'])
  // 'ims' asks for all the standards at once; the second document has only 9001 and drops out.
  expect(shown('', 'ims')).toEqual(['1', '3'])
  expect(shown('', '17025')).toEqual(['1', '3'])
  // The same id with another title must give the new text, so a remembered text may not be used by
  // id alone.
  expect(docTexts.of({ ...docs[0]!, title: 'Khác', attachments: [] })).toContain('khac')
  // The code '7' has no letters to group by and falls under 'Khác'.
  expect(docs.map((doc) => documentGroupLabel(doc).label)).toEqual(['Kế hoạch', 'Khác', 'Kế hoạch'])
  // Index 1, because the first row of the sheet holds the heads.
  expect(sheetOf(docs.slice(1, 2), activeColumns)[1]).toEqual([
    'Cấp 3',
    '9001',
    '7',
    'Cạo mủ',
    '',
    '',
    '',
    '',
    'Hiệu lực',
    '',
    '',
    '',
  ])
})

test('rows of a spreadsheet become documents that wait for their files, each code once', async () => {
  const { documents } = await start({ 'isoDocuments/old': { ...plan, docCode: 'TT-01' } }, { role: 'admin' })
  // Heads with and without accents are mixed on purpose; both forms have to be recognised.
  const heads = ['Standards', 'Loại', 'Mã', 'Ten', 'Ngày ban hành', 'NgayHL', 'ChiTieu']
  const rows = rowsOf([
    ['DANH MỤC TÀI LIỆU'],
    heads,
    ['iso 9001; ISO14001', '', ' TT-02 ', '', 46143, '', 'PRI, ML;'],
    ['', '', '', '', '', '', ''],
    ['ALL', '', 'TT-02', 'Lần nữa', '', '', ''],
    ['ALL', '', 'TT-01', 'Có rồi', '', '', ''],
    ['ALL', 'toString', 'TT-03', 'Loại lạ', '', '', ''],
    ['8000', 'manual', 'TT-04', 'Tiêu chuẩn lạ', '', '', ''],
    ['17025', 'workinstruction', 'TT.02', 'Mã gần giống', '', '2026-05-01', ''],
    ['ALL', '', 'TT-05', 'Ngày không có thật', '31/02/2026', '', ''],
    ['ALL', '', 'ТТ-06', 'Chữ Nga', '', '', ''],
  ])
  // Of eleven lines, the title, the heads and the empty one are no documents, which leaves eight.
  expect(rows).toHaveLength(8)
  expect(documentIn(rows[5]!)).toMatchObject({ level: 3, effectiveDate: '2026-05-01', title: 'Mã gần giống' })
  const names = { isDepartment: (id: string) => id === 'ky-thuat', isPerson: (id: string) => id === 'an' }
  const told = problemsOf(rows, new Set(['TT-01']), names).map((text) => /^Dòng (\d+)/.exec(text)![1])
  // These are lines of the sheet as a person sees them, counting the title and the empty line: 5
  // repeats a code, 6 is stored already, 7 has an unknown type, 8 an unknown standard, 10 an
  // impossible date and 11 Cyrillic letters.
  expect(told).toEqual(['5', '6', '7', '8', '10', '11'])
  const ofDepartment = (PhongBan: string, Owner = '') =>
    problemsOf([{ Standards: 'ALL', Ma: 'TT-09', PhongBan, Owner }], new Set(), names)
  expect(ofDepartment('ky-thuat', 'an')).toEqual([])
  // problemsOf accepts only ids; names are turned into ids earlier, by withKeys.
  expect(ofDepartment('Phòng Kỹ thuật')).toHaveLength(1)
  expect(ofDepartment('ky-thuat', 'Nguyễn An')).toHaveLength(1)
  // TT-02, TT.02 and TT-05 are stored. The repeated code, the existing one, the unknown type, the
  // unknown standard and the Cyrillic code are skipped, none of them as a failure.
  expect(await importRows(rows)).toEqual({ stored: 3, skipped: 5, failed: 0 })
  const stored = documents.list<IsoDocument>('isoDocuments').map(({ data }) => data)
  // The empty name falls back to the code, the empty type to a department procedure, and the
  // effective date to the date of issue, which the sheet holds as the day number 46143.
  expect(stored.find(({ docCode }) => docCode === 'TT-02')).toMatchObject({
    title: 'TT-02',
    standards: ['9001', '14001'],
    type: 'dept_procedure',
    level: 2,
    currentVersion: '0',
    effectiveDate: '2026-05-01',
    labIndicators: ['PRI', 'ML'],
    status: 'pending_upload',
    createdBy: 'an',
  })
  // The existing document had no title, so a title here would mean that the import had overwritten
  // it.
  expect(stored.find(({ docCode }) => docCode === 'TT-01')!.title).toBeUndefined()
  // 31 February is stored as no date, not shifted into March; the document itself still comes in.
  expect(stored.find(({ docCode }) => docCode === 'TT-05')!.effectiveDate).toBe('')
  // The same file once more stores nothing, which is what lets a person repeat an import after a
  // failure.
  expect(await importRows(rows)).toEqual({ stored: 0, skipped: 8, failed: 0 })
})

test('a document that is imported after one of its code was deleted does not get the confirmations of that one', async () => {
  const { documents } = await start({}, { role: 'admin' })
  const rows = [{ Standards: 'ALL', Ma: 'TT-02' }]
  const idAfterImport = async () => {
    expect(await importRows(rows)).toMatchObject({ stored: 1 })
    return documents.list('isoDocuments')[0]!.id
  }
  const first = await idAfterImport()
  documents.delete(`isoDocuments/${first}`)
  // Stands for the history that a real deletion leaves behind; freeId goes by this step.
  documents.set('isoApprovalSteps/gone', { documentId: first, step: 'delete' })
  // store looks into the local list first, so the import would skip the code as long as the
  // deleted document is still there.
  await vi.waitFor(() => expect(docOf(first)).toBeUndefined())
  expect(await idAfterImport()).not.toBe(first)
})

test('a row added to the exported register comes in by the names that stand there', () => {
  const added = { docCode: 'HD-12', title: 'Vận hành lò', type: 'workinstruction', currentVersion: '2' }
  const docs = [{ ...added, standards: ['9001', '14001', '50001', '17025', 'PEFC'], department: 'Phòng Kỹ thuật' }]
  // Goes through the real export, so the heads written there must be ones that rowsOf can read.
  const [row] = rowsOf(sheetOf(docs as unknown as IsoDocument[], registryColumns))
  const departments = new Map([['phong ky thuat', 'ky-thuat']])
  // The department went out under its display name and comes back as an id, found by the name
  // without accents.
  expect(documentIn(withKeys(row!, departments))).toMatchObject({ ...docs[0]!, department: 'ky-thuat' })
})
