import { afterEach, expect, test, vi } from 'vitest'
import { emptyDevice, withBackend } from '#backend/testing'
import { changeLogPath } from '#records/catalogs'
import { collection, db, deleteDoc, disableNetwork, doc, enableNetwork, setDoc, updateDoc } from '#utils/db'
import { wholeList } from './whole-list'

interface Row {
  id: string
  title: string
}
let stop = () => {}
afterEach(() => {
  stop()
  vi.unstubAllGlobals()
})

const record = (title: string, more = {}) => ({ title, isConfidential: false, createdAt: new Date(), ...more })

test('a large collection follows the store: own writes, those of others, and more than are looked up one by one', async () => {
  const many = Object.fromEntries(Array.from({ length: 2300 }, (_, at) => [`isoRecords/r${at}`, record(`Hồ sơ ${at}`)]))
  const { documents, settled, runJob } = await withBackend({ ...many, 'isoRecords/old': { title: 'không có ngày' } })
  const rows: Row[] = []
  const seen: [number, boolean][] = []
  const failed = vi.fn()
  const changed = (complete: boolean) => seen.push([rows.length, complete])
  stop = wholeList<Row>('isoRecords', { rows, parts: [[]], newest: 'createdAt', changed, failed })
  await vi.waitFor(() => expect(seen.at(-1)).toEqual([2301, true]), 10_000)
  expect(seen[0]).toEqual([200, false])
  const titles = () => rows.map(({ title }) => title)

  documents.commit([{ update: 'isoRecords/r7', data: { title: 'sửa nơi khác' } }, { delete: 'isoRecords/r8' }])
  await vi.waitFor(() => expect(titles()).toContain('sửa nơi khác'))
  expect(titles()).not.toContain('Hồ sơ 8')

  const all = collection(db, 'isoRecords')
  const saved = setDoc(doc(all, 'moi'), record('vừa lập'))
  await vi.waitFor(() => expect(titles()).toContain('vừa lập'))
  await saved
  await updateDoc(doc(all, 'r9'), { title: 'sửa ở đây' })
  await deleteDoc(doc(all, 'r10'))
  await vi.waitFor(() => expect(titles()).toContain('sửa ở đây'))
  await vi.waitFor(() => expect(titles()).not.toContain('Hồ sơ 10'))

  documents.commit(Array.from({ length: 300 }, (_, at) => ({ delete: `isoRecords/r${1000 + at}` })))
  await vi.waitFor(() => expect(rows).toHaveLength(2000), 10_000)

  // A page that slept while the server dropped what it had noted.
  await disableNetwork(db)
  documents.delete('isoRecords/r11')
  documents.delete('isoRecords/r12')
  await settled()
  const log = documents.list(changeLogPath('isoRecords'), { orderBy: 'at' }).map(({ path }) => path)
  documents.commit(log.map((path, at) => ({ update: path, data: { at: new Date(at * 1000) } })))
  await runJob('change log')
  await enableNetwork(db)
  await vi.waitFor(() => expect(rows).toHaveLength(1998), 10_000)
  expect(failed).not.toHaveBeenCalled()
})

test('who may not see all of them follows what is open, and nothing of it that is closed later', async () => {
  const { documents } = await withBackend(
    {
      'isoRecords/mo': record('mở'),
      'isoRecords/mat': record('mật', { isConfidential: true, createdBy: 'khac' }),
      'isoRecords/cua-toi': record('mật của tôi', { isConfidential: true, createdBy: 'an' }),
      'isoDocuments/tt': { status: 'active' },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const rows: Row[] = []
  const open = [[['isConfidential', '==', false]], [['createdBy', '==', 'an']]] as const
  const refused = await new Promise<boolean>((done) => {
    const failed = (_: unknown, isRefused: boolean) => done(isRefused)
    stop = wholeList<Row>('isoRecords', { rows, parts: [[]], newest: 'createdAt', changed: () => {}, failed })
  })
  expect(refused).toBe(true)
  stop()
  const changed = vi.fn()
  const failed = vi.fn()
  stop = wholeList<Row>('isoRecords', { rows, parts: open, newest: 'createdAt', changed, failed })
  await vi.waitFor(() => expect(changed).toHaveBeenCalledWith(true))
  expect(rows.map(({ id }) => id).sort()).toEqual(['cua-toi', 'mo'])
  documents.commit([
    { update: 'isoRecords/mo', data: { isConfidential: true, createdBy: 'khac' } },
    { set: 'isoRecords/mat-2', data: record('mật khác', { isConfidential: true, createdBy: 'khac' }) },
    { set: 'isoRecords/them', data: record('thêm') },
  ])
  await vi.waitFor(() => expect(rows.map(({ id }) => id).sort()).toEqual(['cua-toi', 'them']))

  // Nobody may read it before it is there.
  const own = { documentId: 'tt', status: 'active', createdBy: 'an', filledBy: 'an', filledAt: new Date() }
  await setDoc(doc(db, 'isoRecords/vua-lap'), record('vừa lập', own))
  await vi.waitFor(() => expect(rows.map(({ id }) => id).sort()).toEqual(['cua-toi', 'them', 'vua-lap']))
  expect(failed).not.toHaveBeenCalled()
})

test('a kept list begins with the device’s copy, and ends as the server has it; another account sees none of it', async () => {
  const device = emptyDevice()
  const { documents } = await withBackend({ 'isoDocuments/a': record('A'), 'isoDocuments/b': record('B') })
  const open = () => {
    const seen: string[] = []
    const rows: Row[] = []
    const changed = (complete: boolean) => seen.push(`${rows.map(({ title }) => title).join()} ${complete}`)
    const failed = (error: unknown) => seen.push(String(error))
    stop = wholeList<Row>('isoDocuments', { rows, parts: [[]], newest: 'createdAt', changed, failed, kept: true })
    return seen
  }
  const first = open()
  await vi.waitFor(() => expect(first.at(-1)).toBe('A,B true'))
  await vi.waitFor(() => expect(device['catalog:isoDocuments']).toContain('\\"B\\"'))
  documents.update('isoDocuments/a', { title: 'A1' })
  await vi.waitFor(() => expect(device['catalog:isoDocuments']).toContain('A1'), 5000)
  stop()
  documents.commit([{ update: 'isoDocuments/a', data: { title: 'A2' } }, { delete: 'isoDocuments/b' }])
  const again = open()
  await vi.waitFor(() => expect(again.at(-1)).toBe('A2 true'))
  expect(again[0]).toBe('A1,B false')
  stop()

  await withBackend({ 'isoDocuments/d': record('D') }, { as: { uid: 'an', role: 'user' } })
  const other = open()
  await vi.waitFor(() => expect(other.at(-1)).toBe('D true'))
  expect(other.join()).not.toContain('A')
  stop()

  await vi.waitFor(() => expect(device['catalog:isoDocuments']).toContain('\\"D\\"'))
  documents.update('categoryPersonnel/an', { status: 'inactive' })
  const gone = open()
  await vi.waitFor(() => expect(gone.at(-1)).toContain('permission'))
  await vi.waitFor(() => expect(device['catalog:isoDocuments']).toBeUndefined())
})

test('what is changed without a network is seen at once, also by the next page, and arrives later', async () => {
  const device = emptyDevice()
  const { documents } = await withBackend({ 'isoDocuments/a': record('A'), 'isoDocuments/b': record('B') })
  const rows: Row[] = []
  const titles = () => rows.map(({ title }) => title).join()
  const open = () =>
    (stop = wholeList<Row>('isoDocuments', {
      rows,
      parts: [[]],
      newest: 'createdAt',
      changed: () => {},
      failed: () => {},
      kept: true,
    }))
  open()
  await vi.waitFor(() => expect(device['catalog:isoDocuments']).toContain('\\"B\\"'))
  await disableNetwork(db)
  const sent = Promise.all([
    updateDoc(doc(db, 'isoDocuments/a'), { title: 'A1' }),
    deleteDoc(doc(db, 'isoDocuments/b')),
  ])
  await vi.waitFor(() => expect(titles()).toBe('A1'))
  await vi.waitFor(() => expect(device['catalog:isoDocuments/unsent']).toContain('A1'))
  stop()
  rows.length = 0
  open()
  await vi.waitFor(() => expect(titles()).toBe('A1'))
  await enableNetwork(db)
  await sent
  documents.update('isoDocuments/a', { title: 'A2' })
  await vi.waitFor(() => expect(titles()).toBe('A2'), 5000)
  await vi.waitFor(() => expect(device['catalog:isoDocuments/unsent']).toBeUndefined())
})

test('on a weak network an answer that was overtaken is dropped, and what could not be read comes with the network', async () => {
  const { documents } = await withBackend({ 'isoRecords/a': record('A') })
  const rows: Row[] = []
  const [changed, failed] = [vi.fn(), vi.fn()]
  const { fetch } = globalThis
  await disableNetwork(db)
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  stop = wholeList<Row>('isoRecords', { rows, parts: [[]], newest: 'createdAt', changed, failed })
  await vi.waitFor(() => expect(failed).toHaveBeenCalledOnce())
  vi.stubGlobal('fetch', fetch)
  await enableNetwork(db)
  await vi.waitFor(() => expect(changed).toHaveBeenCalledWith(true))
  failed.mockClear()

  const late: (() => void)[] = []
  vi.stubGlobal('fetch', async (...args: Parameters<typeof fetch>) => {
    const answer = await fetch(...args)
    if (String(args[0]).endsWith('batchGet') && !late.length) await new Promise<void>((go) => late.push(go))
    return answer
  })
  documents.update('isoRecords/a', { title: 'A1' })
  await vi.waitFor(() => expect(late).toHaveLength(1))
  documents.update('isoRecords/a', { title: 'A2' })
  await vi.waitFor(() => expect(rows[0]!.title).toBe('A2'))
  changed.mockClear()
  late[0]!()
  await vi.waitFor(() => expect(changed).toHaveBeenCalled())
  expect(rows[0]!.title).toBe('A2')

  vi.stubGlobal('fetch', (...args: Parameters<typeof fetch>) =>
    /(runQuery|batchGet)$/.test(String(args[0])) ? Promise.reject(new TypeError('Failed to fetch')) : fetch(...args),
  )
  documents.update('isoRecords/a', { title: 'A3' })
  await vi.waitFor(() => expect(failed).toHaveBeenCalled())
  vi.stubGlobal('fetch', fetch)
  await disableNetwork(db)
  await enableNetwork(db)
  await vi.waitFor(() => expect(rows[0]!.title).toBe('A3'), 5000)
})
