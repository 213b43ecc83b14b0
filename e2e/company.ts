// Fills a folder with the sample company: each journey works in a copy of it.
import { seed } from '#backend/seed/index'
import { startBackend } from '#backend/server'

const backend = await startBackend({ dataDir: process.argv[2], timers: false, identity: { cheapHash: true } })
await seed(backend)
await backend.close()
