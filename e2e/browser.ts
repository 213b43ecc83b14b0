// Before the journeys: builds the pages and starts the one browser to which every test file connects.
import { execFileSync, spawnSync } from 'node:child_process'
import { chromium } from 'playwright-core'
import type { TestProject } from 'vitest/node'

const installed = () =>
  ['chromium-headless-shell', 'chromium', 'google-chrome']
    .map((name) => spawnSync('which', [name], { encoding: 'utf8' }).stdout.trim())
    .find(Boolean)

export default async function setup({ provide }: TestProject) {
  execFileSync(process.execPath, ['tools/build.js'], { stdio: 'inherit' })
  const executablePath = process.env.CHROMIUM || installed()
  if (!executablePath) throw new Error('No Chromium found: install one, or name it in CHROMIUM')
  const quiet = '--disable-background-networking --disable-component-update --disable-sync --no-first-run'
  const browser = await chromium.launchServer({
    executablePath,
    args: [
      ...quiet.split(' '),
      '--disable-quic',
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
    ],
  })
  provide('browser', browser.wsEndpoint())
  return () => browser.close()
}

declare module 'vitest' {
  interface ProvidedContext {
    browser: string
  }
}
