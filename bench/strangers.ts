// What others notice while a stranger attacks the sign-in: npx tsx bench/strangers.ts [sign-ins at once]
// Then requests that no page sends, by strangers, a partner and an employee: what the server answers, and how long it is
// busy with them. Starts a server of its own with a few accounts and speaks to no other.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startBackend } from '#backend/server'

const crowd = Number(process.argv[2] ?? 300)
const folder = mkdtempSync(join(tmpdir(), 'strangers-'))
writeFileSync(join(folder, 'page.html'), 'page')
const backend = await startBackend({ dataDir: join(folder, 'data'), pages: folder, timers: false })
const password = 'right password'
for (const uid of ['a', 'b']) await backend.identity.createUser({ uid, email: `${uid}@mail.test`, password })
await backend.files.put('_health/file', 'file', 'text/plain')
const file = backend.url + backend.files.url('_health/file')!

const ask = async (method: string, body: object) =>
  (
    await fetch(`${backend.url}/identitytoolkit.googleapis.com/v1/accounts:${method}`, {
      method: 'POST',
      body: JSON.stringify(body),
    })
  ).status
const signIn = (email: string, guess = password) => ask('signInWithPassword', { email, password: guess })

async function notice(what: string, attack: (n: number) => Promise<number>) {
  const start = performance.now()
  const attacks = Promise.all(Array.from({ length: crowd }, (_, n) => attack(n)))
  await new Promise((done) => setTimeout(done, 20))
  const took = async (work: Promise<unknown>) => {
    const from = performance.now()
    await work
    return `${(performance.now() - from).toFixed(0)} ms`
  }
  const others = await Promise.all([
    took(signIn('b@mail.test')),
    took(fetch(`${backend.url}/page`).then((answer) => answer.text())),
    took(fetch(file).then((answer) => answer.text())),
  ])
  const through = (await attacks).filter((status) => status === 200).length
  const length = ((performance.now() - start) / 1000).toFixed(1)
  console.log(
    `${what}: sign-in ${others[0]}, page ${others[1]}, file ${others[2]}; over after ${length} s, ${through} got through`,
  )
}

await notice('nobody                    ', () => Promise.resolve(0))
await notice(`${crowd} sign-ins, any names  `, (n) => signIn(`name${n}@mail.test`))
await notice(`${crowd} guesses for one name `, (n) => signIn('a@mail.test', n === crowd - 1 ? password : `guess ${n}`))
await notice(`${crowd} new accounts         `, (n) => ask('signUp', { email: `new${n}@mail.test`, password }))

// ---- past the page

const people: Record<string, [record: object | null, claims?: object]> = {
  employee: [{ role: 'user', status: 'active' }],
  partner: [null, { userType: 'partner', partnerId: 'p1' }],
}
const tokens: Record<string, string> = {}
for (const [uid, [record, claims = {}]] of Object.entries(people)) {
  const email = `${uid}@mail.test`
  if (record) backend.documents.set(`categoryPersonnel/${uid}`, record)
  await backend.identity.createUser({ uid, email, password, claims: claims as Record<string, unknown> })
  const answer = await fetch(`${backend.url}/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword`, {
    method: 'POST',
    body: JSON.stringify({ email, password, returnSecureToken: true }),
  })
  tokens[uid] = ((await answer.json()) as { idToken: string }).idToken
}
const many = <One>(count: number, make: (n: number) => One) => Array.from({ length: count }, (_, n) => make(n))
backend.documents.commit(
  many(30_000, (n) => ({ set: `cansanluong_weighings/${n}`, data: { kg: n % 100, at: n, worker: `w${n % 500}` } })),
)
backend.documents.commit(many(500, (n) => ({ set: `eudrOrders/${n}`, data: { tollPartnerId: `p${n % 5}` } })))

const root = 'projects/suite/databases/(default)/documents'
const field = (fieldPath: string) => ({ field: { fieldPath } })
const text = (stringValue: string) => ({ stringValue })
const own = { fieldFilter: { ...field('tollPartnerId'), op: 'EQUAL', value: text('p1') } }
const from = (collectionId: string, more: object) => ({ structuredQuery: { from: [{ collectionId }], ...more } })
const sorted = (fields: string[]) => from('cansanluong_weighings', { orderBy: fields.map(field) })
const list = (count: number) => ({ values: many(count, (n) => text(`entry ${n}`)) })
const appends = (path: string, count: number) => ({
  writes: [
    {
      update: { name: `${root}/${path}`, fields: {} },
      updateTransforms: [{ fieldPath: 'a', appendMissingElements: list(count) }],
    },
  ],
})
const mixed = (more: object) =>
  from('eudrOrders', { where: { compositeFilter: { op: 'AND', filters: [own] }, ...more } })

const requests: [what: string, who: string, method: string, body: object, expected: number][] = [
  ['sorted by 300 invented fields', 'employee', 'runQuery', sorted(many(300, (n) => `x${n}`)), 400],
  ['sorted by 9 invented fields', 'employee', 'runQuery', sorted(many(9, (n) => `y${n}`)), 200],
  ['sorted as lists are, first time', 'employee', 'runQuery', sorted(['at']), 200],
  ['sorted as lists are', 'employee', 'runQuery', sorted(['at']), 200],
  ['5,000 entries added to a list', 'nobody', 'commit', appends('notes/a', 5000), 403],
  ['60,000 entries added to a list', 'employee', 'commit', appends('notes/a', 60_000), 403],
  ['two filters in one', 'partner', 'runQuery', mixed({ fieldFilter: own.fieldFilter }), 400],
  ['the same with a unary one', 'partner', 'runQuery', mixed({ unaryFilter: { ...field('a'), op: 'IS_NULL' } }), 400],
  [
    'a value with two types',
    'partner',
    'runQuery',
    from('eudrOrders', {
      where: { fieldFilter: { ...own.fieldFilter, value: { nullValue: null, stringValue: 'p1' } } },
    }),
    400,
  ],
  ['its own orders', 'partner', 'runQuery', from('eudrOrders', { where: own }), 200],
  ...['categoryPersonnel/employee', 'categoryPersonnel/none'].map((path): (typeof requests)[number] => [
    `does ${path} exist?`,
    'nobody',
    'commit',
    { writes: [{ verify: `${root}/${path}`, currentDocument: { exists: true } }] },
    403,
  ]),
]
console.log('\nPast the page')
for (const [what, who, method, body, expected] of requests) {
  const headers: Record<string, string> = tokens[who] ? { authorization: `Bearer ${tokens[who]}` } : {}
  const start = performance.now()
  const answer = await fetch(`${backend.url}/v1/${root}:${method}`, {
    method: 'POST',
    headers,
    body: JSON.stringify(body),
  })
  await answer.arrayBuffer()
  const took = (performance.now() - start).toFixed(0)
  const wrong = answer.status === expected ? '' : `  !! expected ${expected}`
  if (wrong) process.exitCode = 1
  console.log(`${who.padEnd(9)} ${what.padEnd(40)} ${answer.status} ${took.padStart(6)} ms${wrong}`)
}
await backend.close()
rmSync(folder, { recursive: true })
