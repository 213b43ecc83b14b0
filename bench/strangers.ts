// What others notice while a stranger attacks the sign-in: npx tsx bench/strangers.ts [sign-ins at once]
// Starts a server of its own with two accounts and speaks to no other.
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
await backend.close()
rmSync(folder, { recursive: true })
