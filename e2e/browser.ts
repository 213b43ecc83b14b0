// Before the journeys: builds the pages, makes the sample company and starts the one browser to which every file connects.
import { execFile, spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { chromium } from 'playwright-core'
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
  const browser = await chromium.launchServer(browserHere())
  const company = mkdtempSync(join(tmpdir(), 'company-'))
  const end = async () => {
    await browser.close()
    rmSync(company, { recursive: true, force: true })
  }
  try {
    await Promise.all([
      run(['tools/build.js']),
      run(['--import', 'tsx', 'e2e/company.ts', company], { SAMPLE_PASSWORD: PASSWORD }),
    ])
  } catch (error) {
    await end()
    throw error
  }
  provide('browser', browser.wsEndpoint())
  provide('company', company)
  return end
}

declare module 'vitest' {
  interface ProvidedContext {
    browser: string
    /** The folder with the data of the sample company. */
    company: string
  }
}
