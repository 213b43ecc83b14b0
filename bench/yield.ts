// The yield of all lots over a season, from the stored records to the finished table: npx tsx bench/yield.ts [times]
// Without a number with the sample company; 10: one that is ten times as large.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { rebuildYield } from '#backend/sanluong/jobs/yield'
import { lotYield } from '#backend/sanluong/jobs/yield-reckoning'
import { companyTimes, gardenRecords } from '#backend/sanluong/seed/garden'
import { startBackend } from '#backend/server'
import { COL } from '#records/garden'
import { LOT_YIELD } from '#records/yield-tables'
import { addDays, today } from '#utils/dates'

const size = companyTimes(Number(process.argv[2] ?? 1))
const to = addDays(today(), -1)
const from = addDays(today(), -size.days)

const dataDir = mkdtempSync(join(tmpdir(), 'bench-'))
const backend = await startBackend({ dataDir, timers: false })
const documents = Object.entries(gardenRecords(size))
documents.push(['cansanluong_config/cycle_reset', { date: '' }])
for (let at = 0; at < documents.length; at += 500)
  backend.documents.commit(documents.slice(at, at + 500).map(([path, data]) => ({ set: path, data })))

async function measure<Result>(what: string, work: () => Promise<Result> | Result) {
  let longest = 0
  let last = performance.now()
  const watch = setInterval(() => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }, 1)
  const start = performance.now()
  const result = await work()
  const took = performance.now() - start
  await new Promise((done) => setTimeout(done, 5))
  clearInterval(watch)
  console.log(`${what.padEnd(50)}${took.toFixed(0).padStart(8)} ms, others wait ${longest.toFixed(0)} ms at most`)
  return result
}
// What follows the writes above is not what is measured.
await new Promise((done) => setTimeout(done, 3000))
const season = () => lotYield(backend, { from, to })
const lots = backend.documents.count(COL.lo)
await measure('yield of a day, the first time (makes the indexes)', () => lotYield(backend, { from: to, to }))
const result = await measure(`yield of ${lots} lots over ${size.days} days`, season)
const given = result.lots.reduce((sum, { qk }) => sum + qk, 0)
const missing = result.official - given - result.unalloc - result.choTsc
console.log(`${result.weighings} weighings; of ${result.official.toFixed(0)} kg ${missing.toFixed(2)} unaccounted for`)
await measure('all tables, the first time', () => rebuildYield(backend))
await rebuildYield(backend) // makes the indexes of the tables
await measure('all tables, the next night', () => rebuildYield(backend))
await measure('read the table of lots', () => backend.documents.list(LOT_YIELD))
await backend.close()
rmSync(dataDir, { recursive: true })
