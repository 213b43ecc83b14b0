// What the server does beside the services: pages, what follows a write, timed work.
import { once } from 'node:events'
import { connect } from 'node:net'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { type IncomingMessage, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { daily, onWrite } from './jobs/index'
import { startBackend } from './server'
import { withBackend } from './testing'

function folder() {
  const path = mkdtempSync(join(tmpdir(), 'server-'))
  // Registered with the running test, so the folder goes even when an expectation fails; call this
  // from within a test.
  onTestFinished(() => rmSync(path, { recursive: true, force: true }))
  return path
}

test('pages: names without ending, compression, caching, and nothing outside the folder', async () => {
  const root = folder()
  mkdirSync(join(root, 'dist/assets'), { recursive: true })
  // Lies beside `dist`, not in it. A path that climbed out would find a real file, so the 404
  // below means more than a missing one.
  writeFileSync(join(root, 'secret.html'), 'secret')
  writeFileSync(join(root, 'dist/index.html'), 'portal')
  // About 5000 bytes of repeated text, which has to arrive in fewer than 200 when compressed.
  writeFileSync(join(root, 'dist/app-x.html'), 'Xin chào '.repeat(500))
  writeFileSync(join(root, 'dist/assets/a-1.mjs'), 'export {}')
  writeFileSync(join(root, 'dist/404.html'), 'no such page')
  const backend = await startBackend({ pages: join(root, 'dist') })
  onTestFinished(() => backend.close())

  // As it is written: `fetch` would tidy the path.
  const get = async (path: string, headers = {}) => {
    const sent = request(`${backend.url}/`, { path, headers }).end()
    const [answer] = (await once(sent, 'response')) as [IncomingMessage]
    // Counts the bytes as sent, since `node:http` does not unpack them. Reading to the end also
    // gives the connection free.
    let size = 0
    for await (const chunk of answer) size += (chunk as Buffer).length
    const { 'content-type': type, 'content-encoding': packed = '', 'cache-control': kept, etag } = answer.headers
    const policy = answer.headers['content-security-policy']
    return { status: answer.statusCode, type, packed, kept, etag, policy, size }
  }
  expect(await get('/')).toMatchObject({ status: 200, size: 6, kept: 'no-cache' })
  const page = await get('/app-x?tab=lo', { 'accept-encoding': 'gzip, br' })
  expect(page).toMatchObject({ status: 200, type: 'text/html; charset=utf-8', packed: 'br' })
  expect(page.size).toBeLessThan(200)
  expect(page.policy).toMatch(/script-src 'self' 'wasm-unsafe-eval';.*frame-ancestors 'self'/)
  // The tag came with the compressed answer and is sent back without `accept-encoding`; it has to
  // match all the same.
  expect(await get('/app-x', { 'if-none-match': page.etag })).toMatchObject({ status: 304, size: 0 })
  expect(await get('/assets/a-1.mjs')).toMatchObject({
    type: 'text/javascript; charset=utf-8',
    kept: expect.stringContaining('immutable') as string,
  })
  // Climbs out with plain dots, encoded dots and encoded slashes; `/x` is simply absent. The path
  // is compared along with the status so that a failure names it.
  for (const path of ['/../secret.html', '/%2e%2e/secret', '/..%2fsecret.html', '/assets/..%2f..%2fsecret', '/x'])
    expect([path, (await get(path)).status]).toEqual([path, 404])
  // Who accepts HTML gets the folder's own 404 page: `no such page` has 12 bytes.
  expect(await get('/x', { accept: 'text/html' })).toMatchObject({ status: 404, type: page.type, size: 12 })
})

test('what follows a write, and timed work by hand', async () => {
  // `{parent}` in the pattern comes back as `above.parent`, here `p`, so both writes below leave
  // their trace in the same document.
  onWrite('trigger_test/{parent}/items', ({ backend, id, above, before, after }) => {
    backend.documents.set(`trigger_seen/${above.parent}`, { id, before, after })
  })
  daily('test job', '02:30', async (backend) => backend.documents.count('trigger_seen'))
  const { documents, runJob } = await withBackend()
  documents.set('trigger_test/p/items/a', { n: 1 })
  documents.set('trigger_test/p/items/a', { n: 2 })
  // Nothing is awaited since the writes, so the handler must have run before `set` returned. The
  // second write has replaced the trace of the first.
  expect(documents.get('trigger_seen/p')).toEqual({ id: 'a', before: { n: 1 }, after: { n: 2 } })
  // `runJob` passes on what the job returned: the count of `trigger_seen`, one document after two
  // writes.
  expect(await runJob('test job')).toBe(1)
  expect(documents.get('backendJobs/test job')).toMatchObject({ error: null })
  await expect(runJob('unknown')).rejects.toThrow('unknown')
})

test('what is written while the server finishes its work is followed, too', async () => {
  const followed: string[] = []
  // Replaced by the resolver of the promise once the handler runs for `long`, so the test decides
  // when that work ends.
  let finish = () => {}
  onWrite('trigger_late', ({ id }) => {
    followed.push(id)
    if (id === 'long') return new Promise<void>((done) => (finish = done))
  })
  const backend = await startBackend()
  backend.documents.set('trigger_late/long', {})
  // Not awaited yet: closing waits for the unfinished handler of `long` before it closes the
  // store.
  const closed = backend.close()
  // Lets the closing get under way, so that the next write falls in the middle of it.
  await new Promise(setImmediate)
  backend.documents.set('trigger_late/late', {})
  // Has to come after the late write; with `long` finished first, the store could already be
  // closed.
  finish()
  await closed
  expect(followed).toEqual(['long', 'late'])
})

test('no request of a stranger ends or blocks the server', async () => {
  const { port, url } = await withBackend()
  // The length is counted in bytes, as HTTP wants it.
  const post = (path: string, body: string) =>
    `POST ${path} HTTP/1.1\r\nHost: x\r\nContent-Length: ${Buffer.byteLength(body)}\r\n\r\n${body}`
  // Ends with the blank line that closes the head, so it has to come last in a request.
  const upgrade =
    'Connection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: x\r\n\r\n'
  const listen = '/google.firestore.v1.Firestore/Listen/channel'
  const requests = [
    `GET // HTTP/1.1\r\nHost: x\r\n${upgrade}`,
    `GET /%zz HTTP/1.1\r\nHost: x\r\n${upgrade}`,
    `GET http://[ HTTP/1.1\r\nHost: x\r\n${upgrade}`,
    `GET /.ws HTTP/1.1\r\nHost: x\r\n${upgrade}`,
    'GET // HTTP/1.1\r\nHost: x\r\n\r\n',
    'GET http://[ HTTP/1.1\r\nHost: x\r\n\r\n',
    'OPTIONS * HTTP/1.1\r\nHost: x\r\nOrigin: x\r\n\r\n',
    post(`${listen}?VER=8&RID=1`, 'count=1e300'),
    post(`${listen}?VER=8&RID=1`, 'count=2&req0___data__=null&req1___data__=%7B'),
    post(`${listen}?VER=8&RID=1`, 'a&'.repeat(600_000)),
    post('/v1/projects/p/databases/d/documents:runQuery', 'null'),
    post('/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword', 'null'),
  ]
  for (const text of requests) {
    // A socket error without a listener would be thrown and end the test run.
    const socket = connect(port, '127.0.0.1').on('error', () => {})
    socket.write(text)
    // An answer or a closed connection will both do; with neither, the test runs into its time
    // limit.
    await Promise.race([once(socket, 'data'), once(socket, 'close')])
    socket.destroy()
    const start = performance.now()
    // An ordinary request right after shows that the server still lives and answers within half a
    // second. The text names the culprit, cut short because one is over a million characters long.
    expect((await fetch(url)).status, text.slice(0, 200)).toBe(404)
    expect(performance.now() - start, text.slice(0, 200)).toBeLessThan(500)
  }
})
