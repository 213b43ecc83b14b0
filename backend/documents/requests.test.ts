// Requests that no page sends: by hand, past the SDK.
import { expect, test, vi } from 'vitest'
import { type Person, withBackend } from '#backend/testing'
import { auth } from '#utils/server/backend'
import { collection, db, doc, getDoc, getDocs, setDoc } from '#utils/db'
import { writeRoom } from './streams'

const PERSON: Person = { role: 'user', status: 'active' }

async function server(documents: Record<string, object>, as: Person) {
  const backend = await withBackend(documents, { as })
  const token = await auth.currentUser!.getIdToken()
  const root = 'projects/suite/databases/(default)/documents'
  const answer = async (method: string, body: object) => {
    const response = await fetch(`${backend.url}/v1/${root}:${method}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    })
    return (await response.json()) as { error?: { status: string } }
  }
  /** The status of the error, or 'OK'. */
  const ask = async (method: string, body: object) => (await answer(method, body)).error?.status ?? 'OK'
  return { root, answer, ask, documents: backend.documents }
}

test('no answer tells whether a closed document exists', async () => {
  const secret = 'outbox/letter'
  const { ask, root } = await server({ [secret]: { text: 'x' } }, { uid: 'an', ...PERSON })
  const name = (path: string) => `${root}/${path}`
  for (const path of [secret, 'outbox/none'])
    for (const currentDocument of [{ exists: true }, { exists: false }, { updateTime: '2026-01-01T00:00:00Z' }])
      for (const write of [
        { verify: name(path) },
        { delete: name(path) },
        { update: { name: name(path), fields: {} } },
      ]) {
        const writes = [{ ...write, currentDocument }]
        expect(await ask('commit', { writes }), JSON.stringify(writes)).toBe('PERMISSION_DENIED')
      }
  const own = { verify: name('categoryPersonnel/an'), currentDocument: { exists: true } }
  expect(await ask('commit', { writes: [own] })).toBe('OK')
})

test('nobody fills everybody’s disk with documents', async () => {
  const { ask, root } = await server({}, { uid: 'filler', ...PERSON })
  const visit = (id: string) => {
    const fields = { userId: { stringValue: 'filler' }, fromUrl: { stringValue: 'x'.repeat(200_000) } }
    return ask('commit', { writes: [{ update: { name: `${root}/user_visits/${id}`, fields } }] })
  }
  const spend = vi.spyOn(writeRoom, 'spend')
  expect(await visit('a')).toBe('OK')
  expect(spend.mock.lastCall![1]).toBeCloseTo(0.2, 1)
  writeRoom.spend('filler', 4100)
  expect(await visit('b')).toBe('RESOURCE_EXHAUSTED')
  writeRoom.free('filler')
})

test('a driver shares the track of a long day; who only made an account stores little', async () => {
  const profile = 'driverProfiles/tai@test.example'
  const { ask, root, documents } = await server({ [profile]: { authCreated: true } }, { uid: 'tai', ...PERSON })
  documents.delete('categoryPersonnel/tai')
  const coordsEncoded = { stringValue: 'x'.repeat(100_000) }
  const store = (path: string, more: object) =>
    ask('commit', { writes: [{ update: { name: `${root}/${path}`, fields: { coordsEncoded, ...more } } }] })
  const track = { savedBy: { stringValue: 'tai' }, createdAt: { timestampValue: new Date().toISOString() } }
  expect(await store('sharedRoutes/a', track)).toBe('OK')
  documents.delete(profile)
  expect(await store('user_sessions/tai', {})).toBe('RESOURCE_EXHAUSTED')
})

test('what each reader would take for something else is refused, and so is what nobody asks', async () => {
  const { answer, ask, root } = await server({ 'appConfig/a': { n: 1 } }, { uid: 'an', role: 'admin' })
  const field = (fieldPath: string) => ({ field: { fieldPath } })
  const equal = { fieldFilter: { ...field('a'), op: 'EQUAL', value: { stringValue: 'x' } } }
  const query = (more: object) => ['runQuery', { structuredQuery: { from: [{ collectionId: 'auditLogs' }], ...more } }]
  const write = (...writes: object[]) => ['commit', { writes }]
  const update = { name: `${root}/auditLogs/a`, fields: {} }
  const many = <T>(count: number, make: (i: number) => T) => Array.from({ length: count }, (_, i) => make(i))
  const nested = (depth: number): object =>
    depth ? { compositeFilter: { op: 'AND', filters: [nested(depth - 1)] } } : equal
  const cases: unknown[][] = [
    query({ where: { ...equal, unaryFilter: { ...field('a'), op: 'IS_NULL' } } }),
    query({ where: { fieldFilter: { ...field('a'), op: 'EQUAL', value: { nullValue: null, stringValue: 'x' } } } }),
    query({ where: { unaryFilter: { ...field('a'), op: 'IS_ANYTHING' } } }),
    query({ where: nested(500) }),
    query({ where: { compositeFilter: { op: 'AND', filters: many(200, () => equal) } } }),
    query({ orderBy: many(300, (i) => field(`f${i}`)) }),
    query({ limit: 'x' }),
    query({ offset: '5' }),
    write({ update, delete: `${root}/auditLogs/b` }),
    write({ update: { ...update, fields: { a: { stringValue: 'x', nullValue: null } } } }),
    write({ update, currentDocument: { exists: false, updateTime: '2026-01-01T00:00:00Z' } }),
    write({
      update,
      updateTransforms: [{ fieldPath: 'a', setToServerValue: 'REQUEST_TIME', increment: { integerValue: '1' } }],
    }),
    write(...many(6000, () => ({ delete: `${root}/auditLogs/a` }))),
    // Each looks through the whole list.
    write({
      update: { ...update, fields: { a: { arrayValue: { values: [{ stringValue: 'x'.repeat(500_000) }] } } } },
      updateTransforms: many(101, (i) => ({
        fieldPath: 'a',
        appendMissingElements: { values: [{ integerValue: String(i) }] },
      })),
    }),
    // The pages' SDK gives up on these, for whoever reads the list in which they stand.
    ...['+020000-01-01T00:00:00Z', '0000-01-01T00:00:00.000000Z', '2026-13-45T25:61:61.000000Z'].map((timestampValue) =>
      write({ update: { ...update, fields: { a: { timestampValue } } } }),
    ),
    write({ update: { ...update, fields: { a: { referenceValue: `${root}/a//b` } } } }),
  ]
  for (const [method, body] of cases)
    expect(await ask(method as string, body as object), JSON.stringify(body).slice(0, 300)).toBe('INVALID_ARGUMENT')
  expect(await ask('runQuery', query({ where: equal })[1] as object)).toBe('OK')
  expect(await answer('batchGet', { documents: many(1000, () => `${root}/appConfig/a`) })).toHaveLength(1)

  // A page that heard nothing would send it again for ever, and all that it stores later would wait behind it.
  const long = setDoc(doc(db, 'auditLogs/long'), { a: many(640_000, () => 0) })
  await expect(long).rejects.toMatchObject({ code: 'invalid-argument' })

  const odd = { id: { stringValue: 'a' }, userId: { stringValue: 'an' }, bytes: { bytesValue: '*** é' } }
  expect(await ask('commit', { writes: [{ update: { ...update, fields: odd } }] })).toBe('OK')
  expect((await getDoc(doc(db, 'auditLogs/a'))).get('bytes')).toBeDefined()
})

test('a list of files names those of its folder, not of the neighbours', async () => {
  const backend = await withBackend(
    {},
    { as: { uid: 'p', claims: { userType: 'partner', partnerId: 'p1' }, ...PERSON } },
  )
  for (const name of ['eudrTollDocs/p1/a', 'eudrTollDocs/p10/b', 'nhansu_photos/x/c'])
    await backend.files.put(name, 'x', 'text/plain')
  const authorization = `Bearer ${await auth.currentUser!.getIdToken()}`
  const list = async (prefix: string) => {
    const answer = await fetch(`${backend.url}/v0/b/suite/o?prefix=${prefix}`, { headers: { authorization } })
    return answer.ok
      ? ((await answer.json()) as { items: { name: string }[] }).items.map(({ name }) => name)
      : answer.status
  }
  expect(
    await Promise.all(['eudrTollDocs/p1', 'eudrTollDocs/p1/', 'eudrTollDocs/p', 'nhansu_photos/'].map(list)),
  ).toEqual([['eudrTollDocs/p1/a'], ['eudrTollDocs/p1/a'], 403, 403])
})

test('a log of changes names only what its reader may see; nobody writes as nobody', async () => {
  const backend = await withBackend(
    { 'isoRecords/open': { isConfidential: false }, 'isoRecords/closed': { title: 'x' } },
    { as: { uid: 'an', ...PERSON } },
  )
  backend.documents.set('sanluong_quyhoach_lo/VA18', { n: 1 })
  await backend.settled()
  const log = (name: string) => getDocs(collection(db, `catalogChangeLog/${name}/catalogEntries`))
  const named = async (name: string) => (await log(name)).docs.map((one) => one.get('id') as string).sort()
  expect(await named('isoRecords')).toEqual(['', 'open'])
  for (const name of ['sanluong_quyhoach_lo', 'isoDocReadAcks'])
    await expect(log(name)).rejects.toMatchObject({ code: 'permission-denied' })

  const entry = (id: string, more: object) => setDoc(doc(db, `auditLogs/${id}`), { id, severity: 'critical', ...more })
  await entry('1', { userId: 'an' })
  await entry('2', { userId: 'anonymous', sentBy: 'an' })
  for (const more of [
    { userId: 'anonymous' },
    { userId: 'anonymous', sentBy: 'binh' },
    { userId: 'binh', sentBy: 'an' },
  ])
    await expect(entry('3', more)).rejects.toMatchObject({ code: 'permission-denied' })
})
