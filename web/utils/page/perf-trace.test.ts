/*
 * Traces real calls against the test backend and checks the text of the report. The one test makes
 * marks, reads, a listener and a web request, some of which fail, then looks up the line of each.
 * All share one running trace, so their order matters: the duration of a mark counts from the mark
 * before it.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { collection, db, doc, getDoc, getDocFromCache, getDocs, limit, onSnapshot, query, where } from '#utils/db'
import { pageTrace, startTrace } from './perf-trace'
import { readDocuments, readWhole } from '#utils/lists/whole-collection'

test('the report tells steps, reads and open listeners, and keeps tokens out', async () => {
  const { url } = await withBackend({ 'appConfig/a': { on: true }, 'appConfig/b': {} })
  // With an empty `host` the backend counts as another site, so request lines show its host before
  // the path.
  vi.stubGlobal('location', { href: `${url}/app?perf=1`, origin: url, pathname: '/app', host: '' })
  const stop = startTrace()
  pageTrace.mark('mở tab', '', true)
  await getDocs(query(collection(db, 'appConfig'), where('on', '==', true), limit(5)))
  pageTrace.mark('đã nạp')
  await getDoc(doc(db, 'appConfig/b'))
  const heard = vi.fn()
  const close = onSnapshot(collection(db, 'appConfig'), heard)
  await vi.waitFor(() => expect(heard).toHaveBeenCalled())
  await getDocFromCache(doc(db, 'appConfig/a'))
  await expect(getDocs(collection(db, 'nowhere'))).rejects.toThrow()
  await fetch(`${url}/nothing?auth=secret`)
  await readWhole(collection(db, 'appConfig'))
  await readDocuments([doc(db, 'appConfig/a'), doc(db, 'appConfig/c')])

  const report = pageTrace.report()
  // Takes the first match: the timeline stands before the summary, which can name the same record
  // again.
  const line = (text: string) => report.split('\n').find((one) => one.includes(text))
  expect(line('mở tab')).toMatch(/^ *\d+ +● mở tab$/) // a boundary has no duration
  expect(line('đã nạp')).toMatch(/\d+ ms {2}● đã nạp$/)
  expect(line('truy vấn app')).toContain('truy vấn appConfig (1 lọc, limit 5)   [1 doc]')
  expect(line('doc appConfig/a')).toContain('[1 doc · đệm]')
  expect(line('nghe appConfig')).toContain('· lần đầu]')
  expect(line('nowhere')).toContain('[LỖI ')
  expect(line('collection appConfig   [2 doc]')).toBeDefined() // past the SDK they are billed as well
  // There is no `appConfig/c`, so only one of the two documents asked for is counted.
  expect(line('collection appConfig   [1 doc]')).toBeDefined()
  expect(report.match(/fetch .*\/nothing/g)).toHaveLength(1)
  expect(line('/nothing')).toContain('/nothing   [404]')
  expect(report).not.toContain('secret')
  expect(report).toContain('KÊNH REALTIME ĐANG MỞ: 1')
  expect(pageTrace.reads(false)).toContainEqual(expect.objectContaining({ 'Bộ sưu tập': 'appConfig', 'Doc từ đệm': 1 }))

  // Closing twice is allowed; at a count of 0 the report leaves the section out.
  close()
  close()
  expect(pageTrace.report()).not.toContain('KÊNH REALTIME')
  stop()
})
