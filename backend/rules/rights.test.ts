// Who may do what, tried with the people and records of the sample company. `RIGHTS.md` is the table to read and to
// review: `WRITE_RIGHTS=1 npx vitest run backend/rules/rights` writes it anew.
import type { Get } from '#backend/documents/typed'
import { readFileSync, writeFileSync } from 'node:fs'
import { afterAll, expect, test, vi } from 'vitest'
import type { StoredDocument } from '#backend/documents/contract'
import { loadAll } from '#backend/fields'
import { registeredFunctions } from '#backend/functions/registry'
import { seed } from '#backend/seed/index'
import type { Caller } from '#backend/services'
import { withBackend } from '#backend/testing'
import { PERSONNEL } from '#records/personnel'
import { hasRight, type Right } from '#utils/account/rights'
import { fileRules } from './files'
import type { Rules } from './index'
import { openRules } from './judge'
import { rightsHeldBy } from './kept-rights'
import { liveRules } from './live'

const people = ['doitac', 'doitruong', 'sanxuat', 'kiemnghiem', 'vanphong', 'admin']

const INTRODUCTION = `# Who may do what

Tried with the accounts of the sample company and one of its records in each collection; \`backend/rules/rights.test.ts\` writes and checks this table. Strangers and leavers get nothing, auditors (\`giamsat\`) read and change nothing: another test sees to that.

L list all · R read somebody's record · C create one · U change it (u: only some of its fields) · D delete it. A dash: nothing. Many rules depend on the record: an own one, a state, a factory. Some records are taken only with their writer's name, or in one commit with the entry that tells of them (carbon footprint): tried without, they count as closed.
`

/** The server's own: closed to everybody. */
const ofServer = new Set([
  'accountRecovery',
  'backendJobs',
  'eofficeLetters',
  'eudrContainers/*/departures',
  'eudrContainers/*/plots',
  'qualityToldResults',
  'wexTickets',
])

const starred = (name: string) => name.replace(/\{\w+\}/g, '*')
const changed = { stringValue: 'changed' }
/** Numbers and codes that no two records of a collection share: a new one gets its own. */
const numbers = ['batchPKN', 'code', 'ma', 'so']
const allowed = (work: () => void) => {
  try {
    work()
    return true
  } catch {
    return false
  }
}

afterAll(() => void vi.useRealTimers())

// It fills the sample company, which takes minutes beside many colleagues: each submission does, and who asks for it.
const asked = process.env.CI || process.env.WRITE_RIGHTS
test.runIf(asked)(
  'every collection has an owner, and everybody may do what the table says',
  async () => {
    vi.spyOn(console, 'error').mockReturnValue() // rules that meet nonsense
    vi.setSystemTime('2026-11-20T03:00:00Z') // some rights depend on the day
    const backend = await withBackend()
    const samples = new Map<string, string>()
    const pattern = (path: string) =>
      path
        .split('/')
        .slice(0, -1)
        .join('/')
        .replace(/\/[^/]+\//g, '/*/')
    const stop = backend.store.onCommit(({ changes }) => {
      for (const { path, after } of changes) if (after && !samples.has(pattern(path))) samples.set(pattern(path), path)
    })
    await seed(backend, { small: true })
    stop()
    const judge = await openRules(backend.store, {
      file: backend.files.findByUrl,
      fileAt: backend.files.find,
      live: backend.live.get,
    })
    const callers = people.map((uid): Caller => {
      const user = backend.identity.getUser(uid)!
      return { uid, email: user.email, claims: user.claims ?? {} } as Caller
    })
    const get = ((path) => backend.documents.get(path)) as Get
    expect(callers.every(({ uid }) => uid === 'doitac' || get(`${PERSONNEL}/${uid}`))).toBe(true)

    const rightsOf = (caller: Caller, now: StoredDocument) => {
      const [id, ...above] = now.path.split('/').reverse()
      const folder = above.slice(1).reverse().join('/')
      const query = { parent: folder, structuredQuery: { from: [{ collectionId: above[0]! }] } }
      const write = (before: unknown, after: unknown, path = now.path) =>
        allowed(() => judge(caller).checkWrites([{ path, before, after }] as never))
      const fresh = now.path.slice(0, -id!.length) + 'made-up'
      const fields = Object.keys(now.fields)
      const own = numbers.filter((field) => fields.includes(field)).map((field) => [field, changed] as const)
      const copy = { ...now, path: fresh, fields: { ...now.fields, ...Object.fromEntries(own) } }
      const changeable = fields.filter((field) =>
        write(now, { ...now, fields: { ...now.fields, [field]: changed } }),
      ).length
      return [
        allowed(() => judge(caller).checkQuery(query)) && 'L',
        allowed(() => judge(caller).checkRead(now.path, now)) && 'R',
        write(null, copy, fresh) && 'C',
        changeable > 0 && (changeable === fields.length ? 'U' : 'u'),
        write(now, null) && 'D',
      ]
    }
    const cell = (rights: (string | boolean)[]) => rights.filter(Boolean).join('') || '–'
    const head = (what: string) => `| ${what} | ${people.join(' | ')} |\n| --- |${' --- |'.repeat(people.length)}`

    const lines = [INTRODUCTION]
    const files = await loadAll('rules')
    const names = files.flatMap(({ rules = {} }) => Object.keys(rules as Rules)).sort()
    const owned = new Set(names.map(starred))
    expect([...samples.keys()].filter((name) => !owned.has(name) && !ofServer.has(name))).toEqual([])
    lines.push(head('collection'))
    for (const name of names) {
      const path = samples.get(starred(name)) ?? `${name.replace(/[{}]/g, '')}/none`
      const now = backend.store.read(path) ?? ({ path, fields: { name: changed } } as unknown as StoredDocument)
      lines.push(`| ${name} | ${callers.map((caller) => cell(rightsOf(caller, now))).join(' | ')} |`)
    }
    const file = { name: 'x', type: 'application/pdf', size: 1, created: 0, updated: 0, custom: {} }
    lines.push('', '## Stored files', '', head('folder'))
    for (const [folder, { read, write }] of Object.entries(fileRules)) {
      const rights = callers.map((caller) => {
        const may = (reading: boolean) => (right: Right) =>
          hasRight(rightsHeldBy(backend.store, caller), right, reading)
        const ask = { caller, may: may(false), rest: ['somebody', 'x.pdf'], get, find: () => [] }
        return cell([
          allowed(() => expect(read({ ...ask, may: may(true), file, next: null })).toBeTruthy()) && 'R',
          allowed(() => expect(write({ ...ask, file: null, next: file })).toBeTruthy()) && 'C',
          allowed(() => expect(write({ ...ask, file, next: file })).toBeTruthy()) && 'U',
          allowed(() => expect(write({ ...ask, file, next: null })).toBeTruthy()) && 'D',
        ])
      })
      lines.push(`| ${folder} | ${rights.join(' | ')} |`)
    }
    lines.push('', '## Live values of somebody else', '', head('branch'))
    for (const [branch, { read, write }] of Object.entries(liveRules)) {
      const rights = callers.map((caller) => {
        const may = (reading: boolean) => (right: Right) =>
          hasRight(rightsHeldBy(backend.store, caller), right, reading)
        const ask = { caller, may: may(false), rest: ['somebody'], doc: null, get, find: () => [] }
        return cell([read({ ...ask, may: may(true) }) && 'R', write(ask) && 'U'])
      })
      lines.push(`| ${branch} | ${rights.join(' | ')} |`)
    }
    lines.push('', '## Server functions', '', 'X: may call it. For a single record it may ask for more.', '')
    lines.push(head('function').replace(' |', ' | stranger |').replace(' --- |', ' --- | --- |'))
    const url = new URL(backend.url)
    expect([...registeredFunctions].filter(([, { owner }]) => !owner).map(([name]) => name)).toEqual([])
    for (const [name, { owner }] of [...registeredFunctions].sort(([a], [b]) => (a < b ? -1 : 1))) {
      const may = (caller: Caller | null) =>
        typeof owner !== 'function' || (!!caller && allowed(() => owner({ caller, backend, url })))
      lines.push(`| ${name} | ${[null, ...callers].map((caller) => cell([may(caller) && 'X'])).join(' | ')} |`)
    }
    const table = `${lines.join('\n')}\n`
    const place = `${import.meta.dirname}/RIGHTS.md`
    // Many hands add lines at the same time: the table is written anew with each submission.
    if (process.env.WRITE_RIGHTS) writeFileSync(place, table)
    if (readFileSync(place, 'utf8') !== table) console.warn('RIGHTS.md is old: write it anew')
  },
  240_000,
)
