import { expect, test, vi } from 'vitest'
import { loadAll } from '#backend/fields'
import { type Person, withBackend } from '#backend/testing'
import { registeredFunctions } from '#backend/functions/registry'
import { toFields } from '#backend/documents/plain'
import { fileRules } from './files'
import type { Rules } from './index'
import { liveRules } from './live'
import { openRules } from './judge'
import type { Caller } from '#backend/services'
import { LATEX_SAMPLES } from '#records/laboratory'
import * as sdk from '#utils/db'

const { collection, collectionGroup, db, doc, writeBatch, getCountFromServer, getDocs, limit, orderBy, query, where } =
  sdk

const outcome = (work: Promise<unknown>) =>
  work.then(
    () => 'ok',
    (error: { code: string }) => error.code,
  )

test('an empty answer tells nothing: queries are refused before anything is looked up', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const secrets = {
    'outbox/letter': { text: 'Mã 123456', to: 'an@example.vn' },
    'categoryPersonnel/an/private/data': { idNumber: '079' },
    'users/old': { email: 'an@example.vn', phone: '09' },
    'userProfileChanges/one': { userId: 'an', field: 'phone' },
    'user_sessions/an': { device: 'x' },
  }
  const people: (Person | null)[] = [null, { uid: 'nobody', status: 'resigned' }, { uid: 'leader', role: 'user' }]
  for (const as of people) {
    await withBackend(secrets, { as })
    for (const path of Object.keys(secrets)) {
      const [name, field] = [path.split('/').at(-2)!, Object.keys(secrets[path as keyof typeof secrets])[0]!]
      for (const all of [collection(db, path.split('/').slice(0, -1).join('/')), collectionGroup(db, name)])
        for (const value of ['0', '\uf8ff']) {
          const asked = query(all, where(field, '>=', value), orderBy(field), limit(1))
          expect([path, value, await outcome(getDocs(asked)), await outcome(getCountFromServer(asked))]).toEqual([
            path,
            value,
            'permission-denied',
            'permission-denied',
          ])
        }
    }
  }
  // What a query demands of its results may open it.
  const own = query(collection(db, 'userProfileChanges'), where('userId', '==', 'leader'))
  expect([await outcome(getDocs(own)), await outcome(getDocs(query(own, where('field', '==', 'x'))))]).toEqual([
    'ok',
    'ok',
  ])
})

test('what must be unique is so within one batch, too, and the refusal says why', async () => {
  await withBackend()
  const store = async (...numbers: string[]) => {
    const batch = writeBatch(db)
    for (const [i, batchPKN] of numbers.entries()) batch.set(doc(db, `${LATEX_SAMPLES}/${batchPKN}-${i}`), { batchPKN })
    return batch.commit().then(
      () => 'ok',
      (error: Error) => error.message,
    )
  }
  expect(await store('L1', 'L2', 'L2')).toBe('Số P.KN L2 đã có mẫu khác.')
  expect(await store('L1', 'L2')).toBe('ok')
  expect(await store('L3', 'L1', 'L4')).toBe('Số P.KN L1 đã có mẫu khác.')
})

test('what a colleague has deleted already is deleted once more without a fault; strangers learn nothing by it', async () => {
  const gone = ['miscStorageLogs/gone', 'qualityReports/gone']
  await withBackend()
  expect(await Promise.all(gone.map((path) => outcome(sdk.deleteDoc(doc(db, path)))))).toEqual(['ok', 'ok'])
  await withBackend({}, { as: null })
  const refused = 'permission-denied'
  expect(await Promise.all(gone.map((path) => outcome(sdk.deleteDoc(doc(db, path)))))).toEqual([refused, refused])
})

test('no list of any collection is open to strangers, leavers or partners, and auditors change none', async () => {
  const { store } = await withBackend({
    'categoryPersonnel/left': { role: 'admin', status: 'resigned' },
    'categoryPersonnel/auditor': { role: 'auditor', isAdmin: true },
  })
  const judge = await openRules(store)
  const caller = (uid: string, claims = {}): Caller => ({ uid, claims, email: 'a@b.vn' })
  const outsiders = [null, caller('stranger'), caller('left'), caller('p', { userType: 'partner', partnerId: 'p1' })]
  // Partners name bale types in their contracts.
  const shared = new Set(['baleTypes'])
  const files = await loadAll('rules')
  const all = files.flatMap(({ rules = {} }) => Object.entries(rules as Rules))
  expect(all.length).toBeGreaterThan(100)
  for (const [collectionPath, { auditorsToo }] of all) {
    const path = collectionPath.replace(/[{}]/g, '')
    const parts = path.split('/')
    const collectionId = parts.pop()!
    for (const allDescendants of [false, true]) {
      const asked = { parent: parts.join('/'), structuredQuery: { from: [{ collectionId, allDescendants }] } }
      for (const one of outsiders)
        if (!(one?.claims.userType && shared.has(path)))
          expect(() => judge(one).checkQuery(asked), `${path} for ${one?.uid}`).toThrow('permissions')
    }
    const change = { path: `${path}/a`, before: null, after: { path: `${path}/a`, fields: {} } }
    const writers = [null, caller('stranger'), ...(auditorsToo ? [] : [caller('auditor')])]
    for (const one of writers)
      expect(() => judge(one).checkWrites([change as never]), `${path} by ${one?.uid}`).toThrow('permissions')
  }
})

test('who has left, or never worked here, and the stations’ programs reach nothing but what is named here', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const backend = await withBackend({
    'categoryPersonnel/left': { role: 'admin', status: 'resigned', disabled: true },
    'categoryPersonnel/partner': { status: 'resigned', disabled: true },
    'cansanluong_config/doi_managers': { map: { left: ['t'], stranger: ['t'] } }, // what he led still names him
  })
  const judge = await openRules(backend.store)
  const collections = (await loadAll('rules')).flatMap(({ rules = {} }) => Object.keys(rules as Rules)).sort()
  const names = 'userId uid by createdBy updatedBy employeeId patrolBy requesterId tollPartnerId'.split(' ')
  const weighed = 'dangkycao deliveries edit_history kehoach kichthich_lo thoitiet weighings'
  const catalogs = 'doi heso_drc lo phancao phiencao to users vuon_ngoai workers'
  const named = (app: string, words: string) => words.split(' ').map((word) => `${app}_${word}`)
  const bought = named('thumua', 'dm_cat_factories dm_cat_stations edit_history')
  const ofStations: Record<string, { read: string[]; write: string[] }> = {
    weighing: { read: named('cansanluong', `${weighed} ${catalogs}`), write: named('cansanluong', weighed) },
    purchase: { read: ['cansanluong_doi', 'thumua_users', ...bought], write: bought },
  }
  for (const uid of ['left', 'stranger', 'partner', ...Object.keys(ofStations)]) {
    const caller: Caller = { uid, email: `${uid}@b.vn`, claims: { userType: uid, partnerId: uid } }
    const his = { ...Object.fromEntries(names.map((name) => [name, uid])), idphongban: 't' }
    const reached: Record<string, string[]> = { read: [], make: [], change: [], delete: [], call: [] }
    const tries = (way: string, what: string, work: () => unknown) => {
      try {
        if (work() !== false) reached[way]!.push(what)
      } catch {} // refused
    }
    for (const name of collections) {
      const path = `${name.replace(/\{\w+\}/g, uid)}/${uid}`
      const stored = (data: object) => ({ path, fields: toFields({ ...data }), created: 0, updated: 0 })
      const write = (before: unknown, after: unknown) => judge(caller).checkWrites([{ path, before, after } as never])
      tries('read', name, () => judge(caller).checkRead(path, stored(his)))
      tries('make', name, () => write(null, stored({ by: uid, at: new Date() })))
      tries('change', name, () => write(stored(his), stored({ ...his, nhom: 'a' })))
      tries('delete', name, () => write(stored(his), null))
    }
    const get = (path: string) => backend.documents.get(path)
    const asked = { caller, may: () => false, get, find: () => [his], rest: [uid], doc: his }
    const file = { name: uid, type: 'image/jpeg', size: 1, created: Date.now(), updated: 0, custom: {}, sender: uid }
    for (const [name, { read, write }] of Object.entries({ ...fileRules, ...liveRules })) {
      tries('read', `${name}/`, () => read({ ...asked, file, next: null } as never))
      tries('make', `${name}/`, () => write({ ...asked, file: null, next: file } as never))
      tries('delete', `${name}/`, () => write({ ...asked, file, next: null } as never))
    }
    const url = new URL(backend.url)
    for (const [name, { owner }] of registeredFunctions)
      if (typeof owner === 'function') tries('call', name, () => owner({ caller, backend, url }))
    const consents = ['pdpConsents', 'pdpConsents/{uid}/history']
    const { read, write } = ofStations[uid] ?? { read: [], write: [] }
    expect(Object.fromEntries(Object.entries(reached).map(([way, what]) => [way, what.sort()]))).toEqual({
      read: ['categoryPersonnel', ...consents, 'savedMarks', 'user_sessions', 'users', '_health/', ...read].sort(),
      make: [...consents, 'savedMarks', 'user_sessions', ...write].sort(),
      change: ['pdpConsents', 'user_sessions', ...write].sort(),
      delete: ['user_sessions', ...write].sort(),
      call: ['camKetViTri', 'getUserRolesHttp'], // each tells him only his own
    })
  }
})

test('one person does not bury the garden’s alerts: everybody has all that are open on his telephone', async () => {
  const { documents } = await withBackend({}, { as: { uid: 'an', role: 'user' } })
  const alert = () => ({ status: 'active', createdBy: 'an', createdAt: sdk.serverTimestamp() })
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  const batch = writeBatch(db)
  for (let one = 0; one < 200; one++) batch.set(doc(db, 'garden_alerts', `a${one}`), alert())
  await batch.commit()
  const further = sdk.setDoc(doc(db, 'garden_alerts/further'), alert())
  await expect(Promise.race([further, new Promise((done) => setTimeout(done, 300, 'waits'))])).resolves.toBe('waits')
  expect(documents.get('garden_alerts/further')).toBeNull()
  vi.setSystemTime(Date.now() + 60_000)
  await further.finally(() => vi.useRealTimers())
})
