/*
 * Checks the document store through its own calls and through `Admin`: first writes, then queries
 * and their indexes, then what holds for files, second connections and large commits. Most tests
 * share one store in memory that is emptied before each of them; those that need a file or a
 * second connection open their own in a common temporary folder. Where an index matters, the tests
 * count the calls of `Database.prototype.decode`, which tells how many documents a query really
 * read. A right answer with too many reads counts as a failure there.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { Admin, type ListOptions, toQuery } from './admin'
import type { Change, MissingIndex, Write } from './contract'
import { Database } from './database'
import { arrayRemove, arrayUnion, deleteField, GeoPoint, increment, Reference, serverTime, toFields } from './plain'
import { openReader, openStore } from './store'
import { joinPath, timeText } from './values'

const store = openStore(':memory:')
const admin = new Admin(store)
const folder = mkdtempSync(join(tmpdir(), 'store-'))
beforeEach(() => store.clear())
afterAll(() => {
  store.close()
  rmSync(folder, { recursive: true })
})

const root = 'projects/p/databases/(default)/documents/'
/**
 * An error without a status is returned itself, so an unexpected failure shows in the comparison
 * instead of passing for a refusal.
 */
const status = (work: () => unknown) => {
  try {
    work()
  } catch (error) {
    return (error as { status?: string }).status ?? error
  }
  return 'OK'
}
const ids = (collection: string, options?: ListOptions) => admin.list(collection, options).map(({ id }) => id)

describe('writes', () => {
  const before = { a: 1, map: { x: 1, y: { z: 1 } }, list: [1, 'a'], none: null }
  // Each case has a name, the work, and what `c/d` holds afterwards when it began as `before`. An
  // increment of 4 on null counts from zero and gives 4, and a union on the number in `a` replaces
  // it with a list. Under the mask `list` goes, because it is named but has no value, while `a`
  // stays 1, because it has a value but is not named.
  const cases: [string, () => void, object][] = [
    ['plain values', () => admin.set('c/d', { ...before, gone: undefined }), before],
    [
      'merged into nested maps',
      () => admin.set('c/d', { map: { y: { 'a.b': 2 }, x: deleteField() } }, { merge: true }),
      { ...before, map: { y: { z: 1, 'a.b': 2 } } },
    ],
    [
      'transforms inside merged maps',
      () =>
        admin.set('c/d', { map: { x: increment(0.5), list: arrayUnion(1, 1, 'b') }, a: increment(2) }, { merge: true }),
      { ...before, a: 3, map: { x: 1.5, y: { z: 1 }, list: [1, 'b'] } },
    ],
    ['an empty map merged', () => admin.set('c/d', { map: {} }, { merge: true }), { ...before, map: {} }],
    [
      'paths in back-ticks',
      () => admin.update('c/d', { 'map.`2026-02-14|1`': 2, '`uid#role`': 'đội', 'map.y': deleteField() }),
      { ...before, 'uid#role': 'đội', map: { x: 1, '2026-02-14|1': 2 } },
    ],
    [
      'lists',
      () => admin.update('c/d', { list: arrayRemove(1, 7), a: arrayUnion('x'), none: increment(4) }),
      { ...before, list: ['a'], a: ['x'], none: 4 },
    ],
    [
      'a mask that replaces one map whole',
      () =>
        store.commit([
          {
            update: { name: `${root}c/d`, fields: toFields({ map: { n: 1 }, a: 9 }) },
            updateMask: { fieldPaths: ['map', 'list'] },
          },
        ]),
      { a: 1, map: { n: 1 }, none: null },
    ],
    [
      'several writes in their order',
      () =>
        admin.commit([
          { delete: 'c/d' },
          { set: 'c/d', data: { n: 1 } },
          { update: 'c/d', data: { n: increment(1) } },
          { set: 'c/d', data: { m: 1 }, merge: true },
        ]),
      { n: 2, m: 1 },
    ],
  ]
  test.each(cases)('%s', (_, work, after) => {
    // The cases build on the same start, so the document is written whole again before each one.
    admin.set('c/d', before)
    work()
    expect(admin.get('c/d')).toEqual(after)
  })

  test('every type comes back as it was', () => {
    // The texts hold the lowest control characters and a letter beyond the 16-bit range, and the
    // last number lies above the integers that JavaScript counts exactly. The names `constructor`
    // and `toString` exist on every plain object, so a careless lookup would find something where
    // no field is.
    const data = {
      texts: ['', '\0', '\u0001', '\u0002a', '\u{10ffff}n', 'Đội 😀', 'a\0\u0001b'],
      numbers: [0, -1.5, 1e300, NaN, -Infinity, 2 ** 53 + 2],
      time: new Date(1_797_968_603_123),
      place: new GeoPoint(-11.5, 107),
      other: new Reference('a/b'),
      bytes: new Uint8Array([0, 255]),
      constructor: { toString: false },
    }
    admin.set('c/d', data)
    expect(admin.get('c/d')).toEqual(data)
    // Cutting the emoji leaves half of a surrogate pair, which UTF-8 cannot express. It comes back
    // as the replacement character.
    admin.set('c/d', { cut: '😀'.slice(0, 1), at: serverTime() })
    expect(admin.get('c/d')).toEqual({ cut: '\ufffd', at: expect.any(Date) })
  })

  test('refused writes change nothing', () => {
    admin.set('c/d', { n: 1 })
    const { version } = admin.find('c/d')!
    // Size goes by bytes, not letters: `đ` takes two in UTF-8, so 600,000 of them make 1,200,000
    // bytes and exceed the limit of 1,048,576. An id of 1501 bytes is likewise one too long. A
    // `version` of null demands that the document does not exist.
    const tries: [string, () => unknown][] = [
      ['NOT_FOUND', () => admin.update('c/none', { n: 1 })],
      ['NOT_FOUND', () => store.commit([{ delete: `${root}c/none`, currentDocument: { exists: true } }])],
      ['ALREADY_EXISTS', () => admin.commit([{ set: 'c/d', data: {}, version: null }])],
      ['FAILED_PRECONDITION', () => admin.commit([{ set: 'c/d', data: {}, version: version - 1 }])],
      ['FAILED_PRECONDITION', () => admin.commit([{ check: 'c/d', version: null }])],
      ['INVALID_ARGUMENT', () => admin.set('c/d', { text: 'đ'.repeat(600_000) })],
      ['INVALID_ARGUMENT', () => admin.set('c/d', { list: [[1]] })],
      ['INVALID_ARGUMENT', () => admin.set('c/d', { __proto: 1, __name__: 1 })],
      ...[
        'c',
        'c/d/e',
        'c/..',
        '../d',
        'c//',
        'c/',
        '/d',
        'c/__x__',
        'c/a/b/.',
        '',
        `${root}c/..`,
        `c/${'x'.repeat(1501)}`,
      ].map((path): [string, () => unknown] => ['INVALID_ARGUMENT', () => admin.set(path, {})]),
    ]
    for (const [expected, work] of tries) {
      const all = () => {
        admin.set('other/first', { n: 1 })
        work()
      }
      // The source of the failing attempt is given as the message, since many of them expect the
      // same status.
      expect(status(all), String(work)).toBe(expected)
    }
    // The same inside one commit: what came before the refused write is not kept either.
    const both: Write[] = [
      { update: { name: 'new/a', fields: {} } },
      { delete: 'c/none', currentDocument: { exists: true } },
    ]
    expect(status(() => store.commit(both))).toBe('NOT_FOUND')
    // `new/a` came before the refused delete and must be missing too, and `c/d` must still have
    // the version it had at the start.
    expect([ids('new'), ids('c'), admin.find('c/d')!.version]).toEqual([[], ['d'], version])
    // Here 1,048,000 letters of one byte each leave a little room under the limit for the name and
    // the field, so this is accepted.
    expect(status(() => admin.set('c/d', { text: 'a'.repeat(1_048_000) }))).toBe('OK')
  })

  test('versions rise; a write that changes nothing keeps its version; what was deleted is remembered', () => {
    const query = { parent: '', structuredQuery: { from: [{ collectionId: 'c' }] } }
    const first = admin.set('c/d', { n: 1 }).time
    const same = admin.set('c/d', { n: 1 })
    // The result carries the time of the first write, not of this one. A caller that compares
    // times sees that nothing has happened.
    expect(same).toMatchObject({ changes: [], writeResults: [{ updateTime: timeText(first) }] })
    const second = admin.set('c/d', { n: 2 }).time
    expect(second).toBeGreaterThan(first)
    admin.set('c/e', {})
    admin.delete('c/e')
    expect(store.deletedSince(query, second)).toEqual(['c/e'])
    // So far back the answer is null instead of a list. Callers have to keep that apart from an
    // empty list, which would say that nothing was deleted.
    expect(store.deletedSince(query, 0)).toBeNull()
    // `c/e` was written after `first` too, but it no longer exists and is reported only among the
    // deleted.
    expect(store.changedSince(query, first)!.map(({ path }) => path)).toEqual(['c/d'])
    expect(admin.find('c/d')!.version).toBe(second)
  })

  test('a check sees every change beside the old state, and can refuse all', () => {
    const seen: Change[][] = []
    const writes: Write[] = [{ update: { name: 'fresh/a', fields: toFields({ n: 1 }) } }, { delete: 'fresh/none' }]
    // While the check runs, a read still gives the old state, and the new one is found only in
    // `changes`. Throwing here gives up the whole commit. The delete of a document that never
    // existed is shown to the check as well, with nothing after it.
    const refuse = (changes: Change[]) => {
      seen.push(changes)
      expect(admin.get('fresh/a')).toBeNull()
      throw new Error('no')
    }
    expect(() => store.commit(writes, refuse)).toThrow('no')
    expect(seen[0]!.map(({ path, after }) => [path, !!after])).toEqual([
      ['fresh/a', true],
      ['fresh/none', false],
    ])
    expect(admin.get('fresh/a')).toBeNull()
    // Checking many long documents would keep everybody waiting, also where little is changed in each.
    const names = Array.from({ length: 16 }, (_, n) => `long/${n}`)
    admin.commit(names.map((name) => ({ set: name, data: { text: 'x'.repeat(900_000) } })))
    // Each write changes one number, but the check would get all 16 documents whole, about 14.4
    // million characters.
    const little = names.map((name) => ({
      update: { name, fields: toFields({ n: 1 }) },
      updateMask: { fieldPaths: ['n'] },
    }))
    expect(() => store.commit(little, () => {})).toThrow('too many long documents')
    // A mask without a value removes the text. The documents would be short afterwards, yet they
    // are refused, so the state before counts as well.
    const shorter = names.map((name) => ({ update: { name, fields: {} }, updateMask: { fieldPaths: ['text'] } }))
    expect(() => store.commit(shorter, () => {})).toThrow('too many long documents')
    // Twelve of them, about 10.8 million characters, are still accepted.
    store.commit(little.slice(4), () => {})
  })

  test('listeners that write themselves are all told in order', () => {
    const heard: string[] = []
    // The first listener writes `c/b` while `c/a` is still being announced. If that were passed on
    // at once, the second listener would hear of `c/b` before `c/a`. The condition on the path
    // keeps the listener from answering its own write for ever.
    const stops = [
      store.onCommit(({ changes }) => changes[0]!.path === 'c/a' && admin.set('c/b', {})),
      store.onCommit(({ changes }) => heard.push(changes[0]!.path)),
    ]
    admin.set('c/a', {})
    stops.forEach((stop) => stop())
    admin.set('c/c', {})
    expect(heard).toEqual(['c/a', 'c/b'])
  })
})

describe('queries', () => {
  test('document ids, groups, lists', () => {
    for (const id of ['A', 'B1', 'B2', 'C']) admin.set(`lots/${id}`, { id, tags: [id, 'all'] })
    admin.commit(['A', 'B1'].map((lot) => ({ set: `lots/${lot}/panels/p${lot}`, data: { lot } })))
    admin.set('panels/top', { lot: 'none' })
    const table: [string, ListOptions, string[]][] = [
      [
        'lots',
        {
          where: [
            ['__name__', '>=', 'B'],
            ['__name__', '<=', 'B\uf8ff'],
          ],
        },
        ['B1', 'B2'],
      ],
      ['lots', { where: [['__name__', 'in', ['C', 'A', 'none']]] }, ['A', 'C']],
      ['lots', { where: [['tags', 'array-contains-any', ['A', 'C']]], orderBy: ['id', 'desc'] }, ['C', 'A']],
      ['lots/A/panels', {}, ['pA']],
      ['panels', { group: true }, ['pA', 'pB1', 'top']],
      ['panels', { group: true, orderBy: ['lot', 'desc'], limit: 2 }, ['top', 'pB1']],
      ['lots', { orderBy: 'missing' }, []],
    ]
    for (const [collection, options, expected] of table)
      expect(ids(collection, options), JSON.stringify(options)).toEqual(expected)

    // Among many an index of the lists' text finds who holds a value, however that is written.
    const odd = ['A "1"', 'c\\d', 'é\n', '\u0002', "it's", 5, 1e-7, true]
    const has = (i: number) => (i < odd.length ? [`k${i}`, odd[i]] : [`k${i}`])
    admin.commit(Array.from({ length: 400 }, (_, i) => ({ set: `many/${i}`, data: { has: has(i) } })))
    for (const [i, value] of odd.entries())
      expect(ids('many', { where: [['has', 'array-contains', value]] }), String(value)).toEqual([String(i)])
    // Even numbers become ids such as `B2`, odd ones stay plain numbers. So `B2` is among the
    // thirty and `B1` is not. Thirty values are allowed, and the null added below makes one too
    // many.
    const thirty = Array.from({ length: 30 }, (_, i) => (i % 2 ? i : `B${i}`))
    expect(ids('lots', { where: [['id', 'in', thirty]] })).toEqual(['B2'])
    expect(status(() => ids('lots', { where: [['id', 'in', [...thirty, null]]] }))).toBe('INVALID_ARGUMENT')
    // A path with two parts names a document, not a collection.
    expect(status(() => ids('lots/A'))).toBe('INVALID_ARGUMENT')
  })

  test('sums and averages take numbers only', () => {
    for (const [i, n] of [1, 2.5, 'x', null, undefined].entries()) admin.set(`c/${i}`, { n })
    const field = { fieldPath: 'n' }
    const query = { parent: '', structuredQuery: { from: [{ collectionId: 'c' }] } }
    const figures = [
      { alias: 'sum', sum: { field } },
      { alias: 'mean', avg: { field } },
      { alias: 'count', count: {} },
    ]
    // The sum is 1 + 2.5 = 3.5 and the mean is 3.5 / 2 = 1.75, since text and null are left out of
    // both. The count beside them is 4: it takes null and text, but not the document without `n`.
    // A count on its own gives all 5.
    expect(store.aggregate(query, figures)).toEqual(toFields({ sum: 3.5, mean: 1.75, count: 4 }))
    expect(admin.count('c')).toBe(5)
  })

  test('a range reads only its own documents, also when the index was made for an equality', () => {
    for (let day = 0; day < 400; day++) admin.set(`weighings/${day}`, { day: 1000 + day })
    expect(ids('weighings', { where: [['day', '==', 1010]] })).toEqual(['10'])
    // Counting starts only after the first query, whose reads do not matter here. Of 400 documents
    // just the three in the range may be read.
    const read = vi.spyOn(Database.prototype, 'decode')
    const where: ListOptions['where'] = [
      ['day', '>=', 1005],
      ['day', '<=', 1007],
    ]
    expect(ids('weighings', { where })).toEqual(['5', '6', '7'])
    expect(read).toHaveBeenCalledTimes(3)
  })

  test('an index that is made while people write lacks nothing of it', async () => {
    const write = (n: number, day: number) => ({ set: `days/${n}`, data: { day } })
    admin.commit(Array.from({ length: 3000 }, (_, n) => write(n, n)))
    const options: ListOptions = { where: [['day', '>=', 2990]], orderBy: ['day', 'desc'] }
    let isMade = false
    // `soon` names the index that it lacks. Making it is deliberately not awaited, so that the
    // writes below fall into the middle of the work.
    void store.makeIndex(store.soon(toQuery('days', options)).wanted!).then(() => (isMade = true))
    for (let n = 0; !isMade; n++) {
      // In round 0 document 0 jumps into the range with 3000, 2999 is deleted out of it and 4000
      // comes in at its lower edge. The pause gives the making of the index its turn.
      admin.commit([write(n, 3000 + n), { delete: `days/${2999 - n}` }, write(4000 + n, 2990)])
      await new Promise((done) => setTimeout(done, 5))
    }
    const read = vi.spyOn(Database.prototype, 'decode')
    const found = ids('days', options)
    // As many reads as results means that the index alone gave the answer. A document missing from
    // it would not show here, so the result is also compared with the full list, filtered without
    // any index.
    expect(read).toHaveBeenCalledTimes(found.length)
    const all = admin.list<{ day: number }>('days').filter(({ data }) => data.day >= 2990)
    expect(found.sort()).toEqual(all.map(({ id }) => id).sort())
  })

  test('odd questions leave no index for ever, and take none from the lists that are asked every day', () => {
    // Only the date is faked. Real timers go on, so work that the store puts off still gets done.
    vi.useFakeTimers({ toFake: ['Date'] })
    for (let n = 0; n < 400; n++) admin.set(`odd/${n}`, { day: n })
    const read = vi.spyOn(Database.prototype, 'decode')
    const reads = (orderBy: string) => {
      read.mockClear()
      admin.list('odd', { orderBy, limit: 5 })
      return read.mock.calls.length
    }
    const later = (days: number) => vi.setSystemTime(Date.now() + days * 86_400_000)
    expect(reads('day')).toBe(5)
    // Forty orderings by fields that no document has use up the room for new indexes.
    for (let n = 0; n < 40; n++) reads(`odd${n}`)
    for (let n = 0; n < 400; n++) admin.update(`odd/${n}`, { late: n })
    expect(reads('late')).toBe(400) // no room today
    later(3)
    // Three days later there is room for `late`. `day` is asked before and after it, to show that
    // it kept its index all the time and did not have to give way.
    expect([reads('day'), reads('late'), reads('day')]).toEqual([5, 5, 5])
    vi.useRealTimers()
  })

  test('lots are found by any of their tanks without looking through all, and leave the other lists their indexes', () => {
    const tank = (n: number) => `hồ "${n}"`
    // Lot 7 holds 7 bales in tank 7 and none in tank 8. So two lots name each tank, but only one
    // has something in it. The quotes and the space in the names need a quoted path, which
    // `joinPath` makes.
    for (let n = 0; n < 400; n++) admin.set(`lots/${n}`, { day: n, bales: { [tank(n)]: n, [tank(n + 1)]: 0 } })
    const read = vi.spyOn(Database.prototype, 'decode')
    for (let n = 1; n < 40; n++)
      for (const operator of ['>', '=='] as const) {
        read.mockClear()
        const where: ListOptions['where'] = [[joinPath(['bales', tank(n)]), operator, operator === '>' ? 0 : n]]
        // At most the two lots that name the tank may be read, out of 400.
        expect([ids('lots', { where }), read.mock.calls.length < 3]).toEqual([[`${n}`], true])
      }
    read.mockClear()
    // After 78 queries on 39 different fields the ordering by day must still have its index, so no
    // more than the five documents shown are read.
    expect(ids('lots', { orderBy: 'day', limit: 5 })).toHaveLength(5)
    expect(read).toHaveBeenCalledTimes(5)
  })

  test('composite indexes are written down, and missed where the hosted service would miss them', () => {
    const indexFile = join(folder, 'indexes.json')
    // Each call opens an empty store of its own in memory; the index file is all that they share.
    const open = (strictIndexes: boolean) => new Admin(openStore(':memory:', { indexFile, strictIndexes }))
    const day: ListOptions = {
      where: [
        ['station', 'in', ['a', 'b']],
        ['at', '>', 5],
      ],
      orderBy: ['at', 'desc'],
    }
    const simple: ListOptions = {
      where: [
        ['station', '==', 'a'],
        ['kind', '==', 'b'],
      ],
    }
    const strict = open(true)
    // An `in` together with a range on another field needs a composite index. Two equalities or a
    // single range do without one.
    expect(status(() => strict.list('weighings', day))).toBe('FAILED_PRECONDITION')
    expect(status(() => strict.list('weighings', simple))).toBe('OK')
    expect(status(() => strict.list('weighings', { where: [['at', '>', 5]] }))).toBe('OK')
    const recording = open(false)
    recording.list('weighings', day)
    recording.list('panels', { where: [['lot', '==', 'a']], group: true })
    // A group query on a single field is noted as an override for that field, not as a composite
    // index. The two equalities are not asked here and leave no trace.
    expect(JSON.parse(readFileSync(indexFile, 'utf8'))).toMatchObject({
      indexes: [
        {
          collectionGroup: 'weighings',
          queryScope: 'COLLECTION',
          fields: [
            { fieldPath: 'station', order: 'ASCENDING' },
            { fieldPath: 'at', order: 'DESCENDING' },
          ],
        },
      ],
      fieldOverrides: [{ collectionGroup: 'panels', fieldPath: 'lot' }],
    })
    // The same query that was refused above passes now, because this store was opened after the
    // index was written down.
    const informed = open(true)
    expect(status(() => informed.list('weighings', day))).toBe('OK')
    for (const one of [strict, recording, informed]) one.store.close()
  })
})

test('what was confirmed is there after the process was killed', async () => {
  const file = join(folder, 'killed.db')
  // A number is printed only after its `set` has returned, so whatever the parent reads was
  // confirmed. With `-e` there is no script path, and the file is therefore the first argument.
  const script = `
    import { Admin } from './backend/documents/admin.ts'
    import { openStore } from './backend/documents/store.ts'
    const admin = new Admin(openStore(process.argv[1]))
    for (let i = 0; ; i++) { admin.set('c/' + i, { i }); process.stdout.write(i + '\\n') }`
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script, file])
  let said = ''
  await new Promise((done) => {
    child.on('close', done)
    child.stdout.on('data', (part: Buffer) => {
      said += String(part)
      // SIGKILL cannot be caught, so the child has no chance to close the database or write
      // anything out.
      if (said.length > 5000) child.kill('SIGKILL')
    })
  })
  // The last line may have been cut off, so only what stands before the last line break counts.
  // From `0`, `1` and a broken `2` this takes 1.
  const confirmed = Number(said.slice(0, said.lastIndexOf('\n')).split('\n').at(-1))
  const reopened = new Admin(openStore(file))
  expect(confirmed).toBeGreaterThan(100)
  expect(reopened.get(`c/${confirmed}`)).toEqual({ i: confirmed })
  // Numbering starts at 0, so there is at least one document more than the last number. Another
  // may have been stored but not yet printed.
  expect(reopened.count('c')).toBeGreaterThan(confirmed)
  reopened.store.close()
})

test('nobody waits while the indexes of an earlier version are replaced', async () => {
  const file = join(folder, 'earlier.db')
  const before = new Admin(openStore(file))
  before.commit(Array.from({ length: 4000 }, (_, day) => ({ set: `days/${day}`, data: { day } })))
  before.store.close()
  const columns = JSON.stringify(['day', '__name__'].map((field) => ({ field, descending: false })))
  const database = new Database(file)
  // The file is given the state of an earlier version by hand: the table without its later column,
  // one entry for `days`, and the index that belongs to it.
  database.run('create table indexes(id integer primary key, coll integer, columns text)') // `used` came later
  database.run(`insert into indexes select 1, id, ? from colls where path='days'`, columns)
  database.run(`create index ix_1 on docs(data->>'$."day"', name) where coll=1`)
  database.close()

  const reader = new Database(file, true)
  const left = () => reader.all(`select name from sqlite_master where name='indexes'`)
  const now = new Admin(openStore(file))
  // Opening has returned and the old table is still there, so the replacement was put off and did
  // not hold up the opening.
  expect(left()).toHaveLength(1)
  // This write falls before the replacement is seen to be finished. The new index has to contain
  // it, which the query below shows with two results from two reads.
  now.set('days/new', { day: 3999.5 })
  await vi.waitFor(() => expect(left()).toHaveLength(0), 10_000)
  const read = vi.spyOn(Database.prototype, 'decode')
  expect(now.list('days', { where: [['day', '>=', 3999]] }).map(({ id }) => id)).toEqual(['3999', 'new'])
  expect(read).toHaveBeenCalledTimes(2)
  reader.close()
  now.store.close()
})

test('what a commit that came to nothing has noted of a field is noted again by the next one', async () => {
  const file = join(folder, 'undone.db')
  const admin = new Admin(openStore(file))
  admin.commit(Array.from({ length: 400 }, (_, n) => ({ set: `mixed/${n}`, data: { n } })))
  const options: ListOptions = { orderBy: 'n', limit: 1 }
  expect(admin.list('mixed', options)).toHaveLength(1)
  const beside = new DatabaseSync(file)
  // The trigger lets `yes` in and fails at `no`, so the commit breaks off after its first document
  // was already written and is rolled back.
  beside.exec(`create trigger full before insert on docs when new.name='no' begin select raise(abort, 'full'); end`)
  beside.close()
  const write = (id: string) => ({ set: `mixed/${id}`, data: { n: true } })
  expect(() => admin.commit([write('yes'), write('no')])).toThrow('full')
  // `n` held only numbers until now. If the store still believed that the undone commit had noted
  // the boolean, it would not write that down again, and the reader, which knows only the file,
  // would go wrong.
  admin.commit([write('yes')])
  const reader = openReader(file)
  // Booleans sort before numbers, so `yes` must come first.
  expect(await reader.see((store) => new Admin(store).list('mixed', options)[0]!.id)).toBe('yes')
  reader.close()
  admin.store.close()
})

test('a reader keeps to the state in which it began', async () => {
  const file = join(folder, 'read.db')
  const admin = new Admin(openStore(file))
  admin.commit(Array.from({ length: 400 }, (_, i) => ({ set: `notes/${i}`, data: { i } })))
  const reader = openReader(file)
  const large = () => reader.see((store) => new Admin(store).list('notes', { where: [['i', '>=', 300]] }).length)
  // The reader does not make the index itself. It fails with an error that names what is wanted,
  // and the writing store makes it.
  const missing = await large().catch((error: unknown) => error)
  await admin.store.makeIndex((missing as MissingIndex).wanted)
  expect(await large()).toBe(100)
  await reader.see(async (store) => {
    const seen = new Admin(store)
    expect(seen.count('notes')).toBe(400)
    admin.delete('notes/1')
    await new Promise(setImmediate)
    // The delete is done and visible to the writer, but the reader stays with its 400 until its
    // callback has ended. The next `see` starts from the new state.
    expect([seen.count('notes'), admin.count('notes')]).toEqual([400, 399])
  })
  expect(await reader.see((store) => new Admin(store).get('notes/1'))).toBeNull()
  reader.close()
  admin.store.close()
})

test('a large commit is one, on what others have written while it was prepared', async () => {
  const admin = new Admin(openStore(':memory:'))
  const all = Array.from({ length: 8000 }, (_, i) => i)
  admin.commit(all.map((i) => ({ set: `notes/${i}`, data: { i } })))
  const told: number[] = []
  admin.store.onCommit(({ changes }) => void told.push(changes.length))
  const done = admin.commitLarge(all.map((i) => ({ update: `notes/${i}`, data: { checked: true } })))
  // One turn later the large commit is still being prepared and nothing of it may be visible.
  await new Promise(setImmediate)
  expect(admin.get('notes/0')).toEqual({ i: 0 })
  admin.update('notes/0', { i: 'new' })
  await done
  // Both changes survive: the update is applied to the document as it stands at the end, not as it
  // was when the preparation began.
  expect(admin.get('notes/0')).toEqual({ i: 'new', checked: true })
  // The small commit is told first, and the large one as a single commit with all its 8000
  // changes, not in pieces.
  expect(told).toEqual([1, 8000])
  expect(admin.find('notes/9')!.version).toBeGreaterThan(admin.store.read('notes/9')!.created)

  const refused = admin.commitLarge(all.map((i) => ({ update: `notes/${i}`, data: { checked: false } })))
  // The document vanishes during the preparation. Its update then has nothing to change, and the
  // other 7999 must fall with it.
  admin.delete('notes/0')
  await expect(refused).rejects.toThrow('No document')
  expect(admin.get('notes/9')).toEqual({ i: 9, checked: true })
  admin.store.close()
})
