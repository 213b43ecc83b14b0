// What others notice while somebody attacks: npx tsx bench/strangers.ts [requests at once]
// Then requests that no page sends, by strangers, a partner and an employee: what the server answers, and how long it is
// busy with them. Starts a server of its own with a few accounts and speaks to no other.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { WebSocket } from 'ws'
import { startBackend } from '#backend/server'
import { PERSONNEL } from '#records/personnel'
import { newWorkbook, workbookBytes } from '#utils/papers/excel'
import { settings } from '#utils/settings'

const crowd = Number(process.argv[2] ?? 300)
const folder = mkdtempSync(join(tmpdir(), 'strangers-'))
writeFileSync(join(folder, 'page.html'), 'page')
const backend = await startBackend({ dataDir: join(folder, 'data'), pages: folder, timers: false })
const password = 'right password'
const addressOf = (uid: string) => `${uid}@${settings.mailDomain}`
for (const uid of ['a', 'b', 'doitruong']) {
  await backend.identity.createUser({ uid, email: addressOf(uid), password })
  backend.documents.set(`${PERSONNEL}/${uid}`, { hoTen: uid, username: uid, role: 'admin', status: 'active' })
}
await backend.files.put('_health/file', 'file', 'text/plain')
const file = backend.url + backend.files.url('_health/file')!
const employee = `Bearer ${backend.identity.tokenFor('doitruong')}`
const quiet = () => {}
console.warn = quiet // each refusal is noted

const STRANGER = '203.0.113.7'
const OFFICE = '198.51.100.1'
interface Sent {
  method?: string
  from?: string
  as?: string
  body?: unknown
}
async function ask(path: string, { method = 'POST', from = STRANGER, as, body }: Sent = {}) {
  const headers = { 'x-forwarded-for': from, 'content-type': 'application/json', ...(as && { authorization: as }) }
  const sent = typeof body === 'string' ? body : JSON.stringify(body)
  const answer = await fetch(backend.url + path, { method, headers, body: method === 'GET' ? undefined : sent })
  await answer.arrayBuffer()
  return answer.status
}
const account = (method: string, body: object, from?: string) =>
  ask(`/identitytoolkit.googleapis.com/v1/accounts:${method}`, { body, from })
const signIn = (uid: string, guess = password, from?: string) =>
  account('signInWithPassword', { email: addressOf(uid), password: guess }, from)
const plain = (name: string, body: object, as?: string) => ask(`/suite/${settings.plainRegion}/${name}`, { body, as })
const callable = (name: string, data: object, as?: string) =>
  ask(`/suite/${settings.callableRegion}/${name}`, { body: { data }, as })

async function notice(what: string, attack: (n: number) => Promise<number>, times = crowd) {
  const start = performance.now()
  const attacks = Promise.all(Array.from({ length: times }, (_, n) => attack(n).catch(() => 0)))
  await new Promise((done) => setTimeout(done, 20))
  const took = async (work: Promise<unknown>) => {
    const from = performance.now()
    const answer = await work
    return `${(performance.now() - from).toFixed(0)} ms${answer === 400 ? ' (REFUSED)' : ''}`
  }
  const others = await Promise.all([
    took(signIn('b', password, OFFICE)),
    took(fetch(`${backend.url}/page`).then((answer) => answer.text())),
    took(fetch(file).then((answer) => answer.text())),
  ])
  const through = (await attacks).filter((status) => status === 200).length
  const length = ((performance.now() - start) / 1000).toFixed(1)
  console.log(
    `${what.padEnd(40)} sign-in ${others[0]}, page ${others[1]}, file ${others[2]}; over after ${length} s, ${through} got through`,
  )
}

await notice('nobody', () => Promise.resolve(0))
await notice(`${crowd} sign-ins, any names`, (n) => signIn(`name${n}`))
await notice(`${crowd} guesses for one name`, (n) => signIn('a', n === crowd - 1 ? password : `guess ${n}`))
await notice(`${crowd} new accounts`, (n) => account('signUp', { email: addressOf(`new${n}`), password }))
await notice(`${crowd} wrong passwords told, all names`, (n) =>
  plain('trackFailedLoginHttp', { username: n % 2 ? 'a' : 'b', password: `guess ${n}` }),
)
await notice(`${crowd} questions of the public page`, (n) =>
  ask(`/suite/${settings.plainRegion}/truyXuatEudr?code=LOT-${n}`, { method: 'GET' }),
)

// Live values: deep paths, many keys, and sockets of strangers.
const deep = JSON.stringify({ t: 'd', d: { r: 1, a: 'p', b: { p: '/a'.repeat(125_000), d: 1 } } })
const sockets: WebSocket[] = []
const open = () =>
  new Promise<number>((done) => {
    const socket = new WebSocket(`${backend.url.replace('http', 'ws')}/.ws`, {
      headers: { 'x-forwarded-for': STRANGER },
    })
    sockets.push(socket)
    socket.on('message', () => done(200))
    socket.on('error', () => done(0)).on('close', () => done(0))
  })
await notice(`${crowd * 10} sockets`, open, crowd * 10)
await notice(
  'a live value 125,000 levels deep',
  async () => {
    for (const socket of sockets) if (socket.readyState === WebSocket.OPEN) socket.send(deep)
    return 0
  },
  1,
)
for (const socket of sockets) socket.terminate()
const keys = JSON.stringify(Object.fromEntries(Array.from({ length: 20_000 }, (_, n) => [`k${n}`, 1])))
for (const [who, as] of [
  ['a stranger', undefined],
  ['an employee', employee],
])
  await notice(`20,000 live keys of ${who}`, () => ask('/security_gps.json', { method: 'PATCH', body: keys, as }), 20)

// Files that an employee sends: a small one asks for all memory, or for hours.
const book = await newWorkbook()
book.addWorksheet('A').addRow(['Đội', 'Tổng'])
const parts = unzipSync(new Uint8Array(await workbookBytes(book)))
const sheet = 'xl/worksheets/sheet1.xml'
const merged = '</sheetData><mergeCells count="1"><mergeCell ref="A1:XFD1048576"/></mergeCells>'
parts[sheet] = strToU8(strFromU8(parts[sheet]!).replace('</sheetData>', merged))
const base64 = Buffer.from(zipSync(parts)).toString('base64')
await notice(
  'a workbook with one merged range',
  () => callable('hoiAI', { mauBaoCao: { lenh: 'phanTich', base64, tenTep: 'a.xlsx', sheet: '' } }, employee),
  3,
)
const path = 'iso/d1/attachments/a.docx'
await backend.files.put(path, zipSync({ 'word/document.xml': strToU8('<'.repeat(5e6)) }), 'application/msword')
backend.documents.set('isoDocuments/d1', { attachments: [{ id: 'x', filePath: path, fileType: 'docx' }] })
await notice(
  'a Word file of "<<<<"',
  () => callable('isoAnalyzeFormTemplate', { docId: 'd1', attId: 'x' }, employee),
  3,
)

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
const oneMore = (path: string, n: number) => ({
  transform: {
    document: `${root}/${path}`,
    fieldTransforms: [{ fieldPath: 'a', appendMissingElements: { values: [text(`more ${n}`)] } }],
  },
})
const again = (path: string, count: number, times: number) => ({
  writes: [...appends(path, count).writes, ...many(times, (n) => oneMore(path, n))],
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
  ['20,000 entries, one more 2,000 times', 'employee', 'commit', again('notes/a', 20_000, 2000), 400],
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
process.exit() // threads that were ended are slow to go
