// Before the journeys: builds the pages and makes the sample company. Each file starts a browser of its own: one for all
// of them would be as busy as a processor can be, and they would wait for it.
import { execFile, spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { TestProject } from 'vitest/node'

const installed = () =>
  ['chromium-headless-shell', 'chromium', 'google-chrome']
    .map((name) => spawnSync('which', [name], { encoding: 'utf8' }).stdout.trim())
    .find(Boolean)

/** Of all sample accounts. */
export const PASSWORD = 'journey password'

/** How to start the browser of this machine. */
export function browserHere() {
  const executablePath = process.env.CHROMIUM || installed()
  if (!executablePath) throw new Error('No Chromium found: install one, or name it in CHROMIUM')
  const args = [
    ...'--disable-background-networking --disable-component-update --disable-sync --no-first-run'.split(' '),
    '--disable-quic',
    '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE *localhost, EXCLUDE 127.0.0.1', // no journey depends on the internet
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
  ]
  return { executablePath, args }
}

export const run = (script: string[], env = {}) =>
  promisify(execFile)(process.execPath, script, { env: { ...process.env, ...env } })

export default async function setup({ provide }: TestProject) {
  const company = mkdtempSync(join(tmpdir(), 'company-'))
  const end = () => rmSync(company, { recursive: true, force: true })
  try {
    await Promise.all([
      run(['tools/build.js']),
      run(['--import', 'tsx', 'e2e/company.ts', company], { SAMPLE_PASSWORD: PASSWORD }),
    ])
  } catch (error) {
    end()
    throw error
  }
  provide('company', company)
  return end
}

declare module 'vitest' {
  interface ProvidedContext {
    /** The folder with the data of the sample company. */
    company: string
  }
}
