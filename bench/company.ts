// The back end on a company with years behind it, for measurements and for playing. The folder keeps it for the next time.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { startBackend } from '#backend/server'
import { PASSWORD, run } from '#e2e/browser'
import { addYears } from './factory-year'
import { addGardenYears } from './garden-year'
import { addOfficeYears } from './office-year'

/** Without `years` one of production and of the garden, and three of office work. */
export async function companyIn(dataDir: string, { years, port }: { years?: number; port?: number } = {}) {
  await run(['tools/build.js'])
  const isNew = !existsSync(join(dataDir, 'documents.db'))
  if (isNew) await run(['--import', 'tsx', 'e2e/company.ts', dataDir], { SAMPLE_PASSWORD: PASSWORD })
  const backend = await startBackend({ port, dataDir, pages: 'dist', timers: false, identity: { cheapHash: true } })
  if (isNew && years !== 0)
    console.log({ ...addYears(backend, years), ...addOfficeYears(backend, years), ...addGardenYears(backend, years) })
  return backend
}
