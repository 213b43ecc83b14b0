// The back end as a process that somebody pulls the plug of.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { initializeApp } from 'firebase/app'
import { connectAuthEmulator, initializeAuth, inMemoryPersistence, signInWithEmailAndPassword } from 'firebase/auth'
import { connectFirestoreEmulator, doc, initializeFirestore, terminate, writeBatch } from 'firebase/firestore'
import { expect, inject, onTestFinished, test } from 'vitest'
import { openStore } from '#backend/documents/store'
import { settings } from '#utils/settings'

test(
  'a killed back end has every write that it confirmed, and pages go on by themselves',
  { timeout: 240_000 },
  async () => {
    const dataDir = mkdtempSync(join(tmpdir(), 'killed-'))
    onTestFinished(() => {
      child.kill('SIGKILL')
      rmSync(dataDir, { recursive: true, force: true })
    })
    cpSync(inject('company'), dataDir, { recursive: true })
    const probe = createServer().listen(0, '127.0.0.1')
    await once(probe, 'listening')
    const { port } = probe.address() as AddressInfo
    probe.close()
    const env = { ...process.env, PORT: String(port), DATA_DIR: dataDir, SAMPLE_PASSWORD: 'a sample password' }
    let child: ChildProcess
    async function start() {
      child = spawn(process.execPath, ['--import', 'tsx', 'backend/main.ts'], {
        env,
        stdio: ['ignore', 'pipe', 'inherit'],
      })
      await new Promise((ready) => child.stdout!.on('data', (text) => String(text).includes('Password') && ready(text)))
    }
    async function kill() {
      child.kill('SIGKILL')
      await once(child, 'exit')
    }
    const stored = () => {
      const store = openStore(join(dataDir, 'documents.db'))
      const found = store.run({ parent: '', structuredQuery: { from: [{ collectionId: 'roleDefinitions' }] } })
      store.close()
      return new Set(found.flatMap(({ path }) => (/\/\d+-\d+$/.test(path) ? [path] : []))) // the company has some of its own
    }

    await start()
    const app = initializeApp({ projectId: 'suite', apiKey: 'embedded' }, 'killed')
    const auth = initializeAuth(app, { persistence: inMemoryPersistence })
    connectAuthEmulator(auth, `http://127.0.0.1:${port}`, { disableWarnings: true })
    const db = initializeFirestore(app, {})
    connectFirestoreEmulator(db, '127.0.0.1', port)
    await signInWithEmailAndPassword(auth, `admin@${settings.mailDomain}`, 'a sample password')

    const confirmed: number[] = []
    const writes = Array.from({ length: 200 }, async (_, i) => {
      const batch = writeBatch(db)
      for (let j = 0; j < 50; j++) batch.set(doc(db, `roleDefinitions/${i}-${j}`), { i, j })
      await batch.commit()
      confirmed.push(i)
    })
    await expect.poll(() => confirmed.length, { timeout: 20_000, interval: 1 }).toBeGreaterThan(20)
    await kill()
    const before = [...confirmed]
    expect(before.length).toBeLessThan(200)
    const kept = stored()
    expect(before.filter((i) => !kept.has(`roleDefinitions/${i}-0`) || !kept.has(`roleDefinitions/${i}-49`))).toEqual(
      [],
    )

    await start()
    await Promise.all(writes)
    await terminate(db)
    await kill()
    expect(stored().size).toBe(10_000)
  },
)
