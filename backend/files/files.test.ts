// The unchanged SDK against the file store.
import type { Get } from '#backend/documents/typed'
import { randomBytes } from 'node:crypto'
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { createServer, request as httpRequest } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deleteApp, initializeApp } from 'firebase/app'
import {
  connectStorageEmulator,
  deleteObject,
  type FirebaseStorage,
  getBytes,
  getDownloadURL,
  getMetadata,
  getStorage,
  listAll,
  ref,
  updateMetadata,
  uploadBytes,
  uploadBytesResumable,
} from 'firebase/storage'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { openFiles } from '#backend/files/index'
import { fileRules } from '#backend/rules/files'
import { rightsOf } from '#backend/rules/rights-of'
import type { Data } from '#backend/services'
import { APPROVAL_SETTINGS } from '#records/quality-reports'
import { hasRight } from '#utils/account/rights'

/**
 * Documents by path, in place of the store. Tests add to them and `get` reads them at each ask, so
 * a change counts at once; nothing resets them between tests.
 */
const people: Record<string, Data> = {
  'categoryPersonnel/lan': { role: 'user' },
  'categoryPersonnel/minh': { role: 'user', status: 'resigned' },
  'categoryPersonnel/giamsat': { role: 'auditor' },
  [APPROVAL_SETTINGS]: { tkklUids: ['lan'] }, // who works in the laboratory
}
const get = ((path) => people[path] ?? null) as Get
const folder = mkdtempSync(join(tmpdir(), 'files-'))
const options: Omit<Parameters<typeof openFiles>[0], 'folder' | 'file'> = {
  // A folder whose files may also be changed.
  rules: { ...fileRules, scans: { read: ({ caller }) => !!caller, write: ({ caller }) => !!caller } },
  get,
  find: () => [],
  mayOf: (caller, reading) => (right) =>
    !!caller && hasRight(rightsOf({ get, find: () => [] }, caller.uid), right, reading),
  // The token is the uid itself: `Firebase lan` signs in lan. `partner` gets claims for p1, and
  // `expired` is refused as a worn-out sign-in.
  verify: (header) => {
    const uid = header?.replace('Firebase ', '') ?? ''
    const claims = uid === 'partner' ? { userType: 'partner', partnerId: 'p1' } : {}
    return uid === 'expired' ? null : { uid, claims }
  },
}
const files = openFiles({ folder, file: ':memory:', ...options })
const server = createServer(
  (request, response) => void files.handle!(request, response, new URL(request.url!, 'http://x')),
)
const app = initializeApp({ projectId: 'files', storageBucket: 'suite' }, 'files')
const stores: Record<string, FirebaseStorage> = {}
let port = 0
/** The store as this person's browser sees it. */
function as(uid: string) {
  // getStorage keeps one instance for each bucket of an app, and the mock token belongs to the
  // instance. So each person gets a bucket of their own name; the port must be known before.
  if (!stores[uid]) {
    stores[uid] = getStorage(app, `gs://${uid}`)
    connectStorageEmulator(stores[uid], '127.0.0.1', port, { mockUserToken: uid })
  }
  return stores[uid]
}

beforeAll(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  port = (server.address() as AddressInfo).port
})
beforeEach(() => files.clear())
afterAll(async () => {
  await deleteApp(app)
  // Connections kept alive by fetch would hold back server.close. The store closes before its
  // folder goes.
  server.closeAllConnections()
  await new Promise((done) => server.close(done))
  await files.close!()
  rmSync(folder, { recursive: true })
})

test('keeps a file with its metadata, lists it, gives an address that anybody can open, and deletes it', async () => {
  // Content that looks like the boundaries of a multipart body, with letters of several bytes: the
  // parser must not end the file early.
  const bytes = Buffer.from('--Cân mủ\r\n\r\n--x--\r\n')
  const scan = ref(as('lan'), 'scans/suppliers/ncc 1/1_Gi_y.txt')
  await uploadBytes(scan, bytes, { contentType: 'text/plain', customMetadata: { ten: 'Giấy chứng nhận.txt' } })
  expect(await getMetadata(scan)).toMatchObject({
    size: bytes.length,
    contentType: 'text/plain',
    customMetadata: { ten: 'Giấy chứng nhận.txt' },
  })
  // The change names just `loai`, and `ten` must stay: metadata is merged.
  await updateMetadata(scan, { customMetadata: { loai: 'scan' } })
  expect(files.find(scan.fullPath)?.custom).toEqual({ ten: 'Giấy chứng nhận.txt', loai: 'scan' })
  await uploadBytes(ref(as('lan'), 'scans/suppliers/empty'), new Uint8Array())

  // The file right below the folder is an item; the other lies one level deeper and shows up as
  // its folder.
  const { items, prefixes } = await listAll(ref(as('lan'), 'scans/suppliers'))
  expect([items, prefixes].map((refs) => refs.map(({ fullPath }) => fullPath))).toEqual([
    ['scans/suppliers/empty'],
    ['scans/suppliers/ncc 1'],
  ])

  const address = await getDownloadURL(scan)
  expect(Buffer.from(await (await fetch(address)).arrayBuffer())).toEqual(bytes)
  // Bytes 0 and 1 are the dashes, 2 is C, and 3 and 4 together make â.
  const piece = await fetch(address, { headers: { range: 'bytes=2-4' } })
  expect([piece.status, await piece.text()]).toEqual([206, 'Câ'])
  expect(files.findByUrl(address)?.name).toBe(scan.fullPath)
  // The token ends the address, so one more letter spoils it; without a sign-in, the rule of
  // `scans` then refuses.
  expect(files.findByUrl(`${address}x`)).toBeNull()
  expect((await fetch(`${address}x`)).status).toBe(403)

  await deleteObject(scan)
  await expect(getDownloadURL(scan)).rejects.toThrow('storage/object-not-found')
  await expect(deleteObject(scan)).rejects.toThrow('storage/object-not-found')
})

test('takes a large file in pieces, tells its progress, and goes on after a broken connection', async () => {
  // More than the 256 KB that the SDK sends whole, so that it goes in several pieces and reports
  // each.
  const bytes = randomBytes(3_000_000)
  const task = uploadBytesResumable(ref(as('lan'), 'iso/d1/so tay.pdf'), bytes, { contentType: 'application/pdf' })
  const steps: number[] = []
  task.on('state_changed', ({ bytesTransferred }) => steps.push(bytesTransferred))
  expect((await task).metadata.size).toBe(bytes.length)
  expect(steps.length).toBeGreaterThan(3)
  expect((await files.get('iso/d1/so tay.pdf'))!.bytes.equals(bytes)).toBe(true)

  const base = `http://127.0.0.1:${port}/v0/b/suite/o?name=iso%2Fd1%2Fcut`
  const authorization = 'Firebase lan'
  // Speaks the protocol by hand, for the test has to break off in the middle of a piece.
  const ask = (url: string, command: string, offset = 0, body?: Buffer<ArrayBuffer>) =>
    fetch(url, {
      method: 'POST',
      body,
      headers: {
        authorization,
        'x-goog-upload-protocol': 'resumable',
        'x-goog-upload-command': command,
        'x-goog-upload-offset': String(offset),
      },
    })
  const upload = (await ask(base, 'start')).headers.get('x-goog-upload-url')!
  await new Promise((done) => {
    // Announces 3,000,000 bytes, sends 1,000,000 and breaks off as soon as some have reached the
    // disk. Destroying the request raises its error event, which ends the promise.
    const cut = httpRequest(upload, {
      method: 'POST',
      headers: { authorization, 'x-goog-upload-command': 'upload', 'content-length': bytes.length },
    })
    cut.on('error', done)
    cut.write(bytes.subarray(0, 1_000_000))
    const parts = join(folder, 'parts')
    const arriving = () => expect(readdirSync(parts).some((name) => statSync(join(parts, name)).size)).toBe(true)
    void vi.waitFor(arriving, { timeout: 20_000 }).finally(() => cut.destroy())
  })
  // How many got through depends on the moment, so the test goes on from the number that the
  // server tells. Asking also waits until the broken request has stopped writing.
  const arrived = Number((await ask(upload, 'query')).headers.get('x-goog-upload-size-received'))
  expect(arrived).toBeGreaterThan(0)
  expect(files.find('iso/d1/cut')).toBeNull()
  await ask(upload, 'upload, finalize', arrived, Buffer.from(bytes.subarray(arrived)))
  expect((await files.get('iso/d1/cut'))!.bytes.equals(bytes)).toBe(true)
  expect(readdirSync(join(folder, 'parts'))).toEqual([])
  // The upload is forgotten by now; the answer comes from the stored file, which bears its id and
  // was sent by lan a moment ago.
  const { headers } = await ask(upload, 'query') // the last answer got lost
  expect([headers.get('x-goog-upload-status'), headers.get('x-goog-upload-size-received')]).toEqual([
    'final',
    '3000000',
  ])
})

test('a server that ended before its last answer arrived has the file: the next one says so, and does not refuse it as a second', async () => {
  // A folder and a database file of its own: what must outlive the first service cannot lie in
  // `:memory:`.
  const own = mkdtempSync(join(tmpdir(), 'files-'))
  const place = { folder: join(own, 'files'), file: join(own, 'files.db') }
  let service = openFiles({ ...place, ...options })
  // Reads `service` at each request, so that the second one answers at the same address.
  const other = createServer(
    (request, response) => void service.handle!(request, response, new URL(request.url!, 'http://x')),
  )
  await new Promise<void>((done) => other.listen(0, '127.0.0.1', done))
  const ask = (url: string, command: string, body?: string) => {
    const headers = {
      authorization: 'Firebase lan',
      'x-goog-upload-protocol': 'resumable',
      'x-goog-upload-command': command,
    }
    return fetch(url, { method: 'POST', headers, body })
  }
  const base = `http://127.0.0.1:${(other.address() as AddressInfo).port}/v0/b/suite/o?name=sanluong%2Fa.jpg`
  const upload = (await ask(base, 'start')).headers.get('x-goog-upload-url')!
  await ask(upload, 'upload, finalize', 'Ảnh')
  // Closing and opening anew takes away what the service held in memory, as a restart does; folder
  // and database stay.
  await service.close!()
  service = openFiles({ ...place, ...options })
  const { headers } = await ask(upload, 'query')
  other.close()
  await service.close!()
  // Cleared away before the expectation, so that a failure there leaves no folder behind.
  rmSync(own, { recursive: true })
  expect(headers.get('x-goog-upload-status')).toBe('final')
})

test('refuses with the proper code, and nothing changes', async () => {
  // Stored through the server's own `put`, which takes no caller, so that files of several people
  // lie there first.
  await files.put('userSignatures/lan/signature.png', 'own', 'image/png')
  await files.put('eudrTollDocs/p1/a.pdf', 'mine', 'application/pdf')
  await files.put('eudrTollDocs/p2/a.pdf', 'theirs', 'application/pdf')
  const before = files.list('').length
  const put = (uid: string, name: string) => uploadBytes(ref(as(uid), name), Buffer.from('x'))
  const refused: [string, string][] = [
    ['minh', 'qlcl/a'], // has left
    ['stranger', 'qlcl/a'], // only made an account
    ['giamsat', 'qlcl/a'], // sees, but changes nothing
    ['partner', 'eudrTollDocs/p1/b.pdf'],
    ['lan', 'nowhere/a'],
    ['lan', 'qlcl'.padEnd(2000, '/a')],
    ['lan', 'qlcl/../nowhere/a'],
    ['lan', 'userSignatures/minh/signature.png'],
  ]
  for (const [uid, name] of refused) await expect(put(uid, name), name).rejects.toThrow('storage/unauthorized')
  await expect(put('expired', 'qlcl/a')).rejects.toThrow('storage/unauthenticated')
  // A file over the limit gets 403 as well, so the SDK reports it like a missing right.
  const large = uploadBytes(ref(as('lan'), 'userSignatures/lan/signature.png'), randomBytes(1_100_000))
  await expect(large).rejects.toThrow('storage/unauthorized')
  // 1 GB is announced and no byte sent: the upload must be refused at its start, from the header
  // alone.
  const huge = { 'x-goog-upload-protocol': 'resumable', 'x-goog-upload-header-content-length': `${2 ** 30}` }
  const begin = { method: 'POST', headers: { authorization: 'Firebase lan', ...huge } }
  expect((await fetch(`http://127.0.0.1:${port}/v0/b/suite/o?name=iso%2Fd1%2Fa`, begin)).status).toBe(403)
  expect(files.list('')).toHaveLength(before)
  expect((await files.get('userSignatures/lan/signature.png'))!.bytes.toString()).toBe('own')

  const read = async (uid: string, name: string) => Buffer.from(await getBytes(ref(as(uid), name))).toString()
  expect(await read('lan', 'userSignatures/lan/signature.png')).toBe('own')
  await expect(read('giamsat', 'userSignatures/lan/signature.png')).rejects.toThrow('storage/unauthorized')
  expect(await read('partner', 'eudrTollDocs/p1/a.pdf')).toBe('mine')
  await expect(read('partner', 'eudrTollDocs/p2/a.pdf')).rejects.toThrow('storage/unauthorized')
})

test('a full disk refuses a file for now, not for want of a right, and keeps nothing of it', async () => {
  const said = vi.spyOn(console, 'error').mockReturnValue()
  // The class of file handles is not exported, so one is opened just to reach its prototype; a spy
  // there catches the writes of every handle.
  const handle = await open(import.meta.filename)
  const write = vi.spyOn(Object.getPrototypeOf(handle) as typeof handle, 'write')
  await handle.close()
  const [kept, parts] = [readdirSync(folder), readdirSync(join(folder, 'parts'))]
  // One byte goes in a single request; 400,000 are more than 256 KB and go through a resumable
  // upload, so both ways meet the fault.
  for (const size of [1, 400_000]) {
    // Just the next write fails, the way Node reports a full disk. The server makes 402 of it,
    // which the SDK calls an exceeded quota.
    write.mockRejectedValueOnce(Object.assign(new Error('no space left on device'), { code: 'ENOSPC' }))
    const sent = uploadBytesResumable(ref(as('lan'), 'scans/a'), randomBytes(size))
    await expect(sent).rejects.toThrow('storage/quota-exceeded')
  }
  expect([readdirSync(folder), readdirSync(join(folder, 'parts'))]).toEqual([kept, parts])
  write.mockRestore()
  said.mockRestore()
})

test('a file that a register of the laboratory names stays, until the record names it no more', async () => {
  const path = 'qlcl/chemicals/a/1_giay.pdf'
  // The rules look up this record through `get`; while it names the path, neither deletion nor
  // overwriting gets through.
  people['qlclChemicals/a'] = { tepCoA: [{ duong: path }] }
  await files.put(path, 'signed', 'application/pdf')
  const place = ref(as('lan'), path)
  await expect(deleteObject(place)).rejects.toThrow('storage/unauthorized')
  await expect(uploadBytes(place, Buffer.from('x'))).rejects.toThrow('storage/unauthorized')
  // The record stays, with an empty list: it is the mention that protects the file, not the
  // record.
  people['qlclChemicals/a'] = { tepCoA: [] }
  await deleteObject(place)
  expect(files.find(path)).toBeNull()
})

test('an upload that was begun earlier does not replace a proof that has been stored meanwhile', async () => {
  people['appPermissions/sanluong_department_access'] = { allowAll: true }
  const name = 'sanluong/a_1.jpg'
  const headers = { authorization: 'Firebase lan', 'x-goog-upload-protocol': 'resumable' }
  const base = `http://127.0.0.1:${port}/v0/b/suite/o?name=${encodeURIComponent(name)}`
  const begin = async () => {
    const started = await fetch(base, { method: 'POST', headers: { ...headers, 'x-goog-upload-command': 'start' } })
    return started.headers.get('x-goog-upload-url')!
  }
  const go = (url: string, command: string, body?: string) =>
    fetch(url, { method: 'POST', body, headers: { ...headers, 'x-goog-upload-command': command } })
  // Both begin while there is no file, so both pass the first check.
  const [first, second] = [await begin(), await begin()]
  await go(second, 'upload', 'another face')
  expect((await go(first, 'upload, finalize', 'the face')).status).toBe(200)
  // The check at finalizing now sees the other file. The sender is the same and it was stored just
  // now, but the ids differ, so it does not pass for a repeated answer.
  expect((await go(second, 'finalize')).status).toBe(403)
  expect((await files.get(name))!.bytes.toString()).toBe('the face')
})

test('a stored page cannot act in the name of who opens it', async () => {
  const place = ref(as('lan'), 'scans/suppliers/page')
  const page = Buffer.from('<script>alert(1)</script>')
  // Sets the type in the given way, then opens the address without signing in and tells the
  // headers that decide whether a page could run.
  const sent = async (contentType: string, way: (type: { contentType: string }) => Promise<unknown>) => {
    await way({ contentType })
    const { headers } = await fetch(`http://127.0.0.1:${port}${files.url('scans/suppliers/page')}`)
    const sandboxed = headers.get('content-security-policy')!.includes('sandbox')
    return [headers.get('content-type'), headers.get('x-content-type-options'), sandboxed]
  }
  const upload = (type: { contentType: string }) => uploadBytes(place, page, type)
  const change = (type: { contentType: string }) => updateMetadata(place, type)
  // A type may come with the upload or by a later change of metadata, so each is tried both ways.
  for (const way of [upload, change]) {
    expect(await sent('text/html', way)).toEqual(['application/octet-stream', 'nosniff', true])
    expect(await sent('image/png;,text/html', way)).toEqual(['image/png', 'nosniff', false])
    // With a semicolon, what follows is dropped as a parameter and image/png is left; with a comma
    // it is no known type and goes out as plain bytes.
    expect(await sent('image/png, text/html', way)).toEqual(['application/octet-stream', 'nosniff', true])
    // An SVG picture keeps its type so that it shows, but it can hold scripts and is sandboxed.
    expect(await sent('image/svg+xml', way)).toEqual(['image/svg+xml', 'nosniff', true])
    expect(await sent('text/plain; charset=UTF-8', way)).toEqual(['text/plain; charset=utf-8', 'nosniff', false])
  }
})

test('a list names nothing of a neighbour whose name only begins alike', async () => {
  await files.put('eudrTollDocs/p1/a.pdf', 'mine', 'application/pdf')
  await files.put('eudrTollDocs/p10/secret.pdf', 'theirs', 'application/pdf')
  // The prefix comes without a closing slash, and `p10` begins with `p1`; partner belongs to p1.
  const answer = await fetch(`http://127.0.0.1:${port}/v0/b/suite/o?prefix=eudrTollDocs/p1`, {
    headers: { authorization: 'Firebase partner' },
  })
  expect(await answer.json()).toEqual({ prefixes: [], items: [{ name: 'eudrTollDocs/p1/a.pdf', bucket: 'suite' }] })
})

test('a file whose bytes are gone from the disk is gone: others open, and it can be stored anew', async () => {
  await files.put('cfp/1/aa', 'Hóa đơn', 'text/plain')
  // The store was cleared before this test, so besides `parts` there is just the file of these
  // bytes.
  const [lost] = readdirSync(folder).filter((name) => name !== 'parts')
  rmSync(join(folder, lost!))
  expect([files.find('cfp/1/aa'), await files.get('cfp/1/aa')]).toEqual([null, null])
  await expect(getMetadata(ref(as('lan'), 'cfp/1/aa'))).rejects.toThrow('storage/object-not-found')
  await files.put('cfp/1/aa', 'Hóa đơn', 'text/plain')
  expect(Buffer.from((await files.get('cfp/1/aa'))!.bytes).toString()).toBe('Hóa đơn')
})
