import { resolve } from 'node:path'
import { defineConfig } from 'vitest/config'

/** A window without an address, whose pages ask the back end of the test. */
const happyDOM = { url: 'about:blank', settings: { fetch: { disableSameOriginPolicy: true } } }

/** Their pages' modules remember what an earlier file showed, so that each gets modules of its own: that takes a second. */
const alone = ['vpp/**', 'nhienlieu/**', 'sanluong/{settings,yield}/**', 'chatluong/{frame,next-steps}/**'].map(
  (place) => `web/${place}/*.screen.test.ts`,
)
alone.push(
  'web/components/assistant/assistant.screen.test.ts',
  'web/danduong/guidance/guidance.screen.test.ts',
  'web/eudr/containers/container-form.screen.test.ts',
  'web/sanluong/dossier.screen.test.ts',
  'web/chatluong/samples/day-first.screen.test.ts',
  'web/chatluong/verdicts/standards-tab.screen.test.ts',
  'web/chatluong/sheets/latex-early.screen.test.ts',
  'web/chatluong/sheets/svr-early.screen.test.ts',
  'web/legacy/sign-in/session.screen.test.ts', // lets hours pass, in which the SDK of an earlier file would call a million times
  'web/diemdanh/guard/kept-points.screen.test.ts',
  'web/diemdanh/patrols/recent.screen.test.ts',
  'web/sanluong/map/map-outlines.screen.test.ts',
  'web/sanxuat/bales/bale-closing.screen.test.ts',
  'web/sanxuat/batches/old-days.screen.test.ts',
  'web/src/company.screen.test.ts',
)

export default defineConfig({
  // The SDK's browser build: it speaks to the embedded back end as pages do.
  resolve: { alias: { 'firebase/firestore': resolve('node_modules/@firebase/firestore/dist/index.esm.js') } },
  test: {
    globalSetup: 'tools/turns.ts',
    pool: 'forks',
    isolate: false,
    restoreMocks: true,
    unstubGlobals: true,
    fakeTimers: { toFake: ['Date'] },
    maxWorkers: process.env.WORKERS ?? 5, // colleagues work on the same machine; `npm test` takes more
    testTimeout: 240_000, // beside eight colleagues, too
    hookTimeout: 120_000,
    retry: 1, // many people test on one machine: what fails twice is broken
    expect: { poll: { timeout: 10_000 } },
    // The SDK listens on when a screen test's window closes, and when the back end is emptied for the next test: its
    // request ends, or its person is gone. A timer that outlives the window finds no document, or has its words cut off.
    onUnhandledError: ({ name, message }) =>
      !(name === 'NetworkError' && /\/(Listen|Write)\/channel/.test(message)) &&
      !/INTERNAL ASSERTION FAILED.*user-token-expired/s.test(message) &&
      message !== 'The client has already been terminated.' && // what a page had put off until after its test
      !(name === 'EnvironmentTeardownError' && message.includes('onUserConsoleLog')) &&
      !(name === 'ReferenceError' && /^(document|window|(request|cancel)AnimationFrame) is not defined/.test(message)),
    // Half of all tests are refused something on purpose.
    onConsoleLog: (text) => !text.startsWith('[rights]'),
    experimental: { fsModuleCache: true },
    projects: [
      {
        extends: true,
        test: {
          name: 'rules',
          runner: 'tools/hanging.ts',
          setupFiles: ['tools/fresh.ts', 'tools/patient.ts'],
          include: ['{web,backend,tools}/**/*.test.ts'],
          exclude: ['**/*.screen.test.ts'],
        },
      },
      {
        extends: true,
        test: {
          name: 'screens',
          include: ['web/**/*.screen.test.ts'],
          exclude: alone,
          runner: 'tools/hanging.ts',
          setupFiles: ['tools/fresh.ts', 'tools/screen.ts', 'tools/patient.ts'],
          environment: 'happy-dom',
          environmentOptions: { happyDOM },
        },
      },
      {
        extends: true,
        test: {
          name: 'screens alone',
          include: alone,
          isolate: true,
          runner: 'tools/hanging.ts',
          setupFiles: ['tools/fresh.ts', 'tools/screen.ts', 'tools/patient.ts', 'tools/own-process.ts'],
          environment: 'happy-dom',
          environmentOptions: { happyDOM },
        },
      },
      {
        extends: true,
        test: {
          name: 'journeys',
          include: ['e2e/**/*.test.ts'],
          globalSetup: ['tools/turns.ts', 'e2e/browser.ts'],
          expect: { poll: { timeout: 60_000 } },
        },
      },
    ],
  },
})
