// Speed of the document store on 200,000 documents: npx tsx bench/documents.ts [number of documents]
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Admin, type Operation } from '#backend/documents/admin'
import { openStore } from '#backend/documents/store'

/**
 * Fewer than 32,001 documents leave the queries by day below without results, since their first
 * day begins with document 32,000.
 */
const total = Number(process.argv[2] ?? 200_000)
const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const file = join(folder, 'documents.db')
let admin = new Admin(openStore(file))

/**
 * The work has to be synchronous, for a promise would not be awaited. The time is the mean over
 * all rounds.
 */
function measure(what: string, times: number, work: (round: number) => unknown) {
  const start = performance.now()
  for (let round = 0; round < times; round++) work(round)
  const each = (performance.now() - start) / times
  console.log(`${what.padEnd(62)}${each.toFixed(each < 10 ? 3 : 0).padStart(10)} ms`)
}

const stations = 400
const start = Date.UTC(2026, 0, 1)
/**
 * Each 400 documents share one moment, one for each station, and the next 400 come 3 hours later:
 * document 400 is at 03:00 on 1 January, document 32,000 at midnight on 11 January.
 */
const at = (i: number) => new Date(start + Math.floor(i / stations) * 10_800_000)
const weighing = (i: number) => ({
  station: `T${i % stations}`,
  at: at(i),
  worker: `worker ${i % 1200}`,
  fresh: (i * 7919) % 60_000,
  drc: 20 + ((i * 31) % 200) / 10,
  note: 'Mủ nước sạch, giao đúng giờ',
  confirmed: i % 3 === 0,
  measured: { by: `uid${i % 50}`, scale: 'A', tries: [1, 2] },
})

measure(`write ${total} documents, 500 in a commit`, 1, () => {
  for (let from = 0; from < total; from += 500) {
    const operations: Operation[] = []
    for (let i = from; i < Math.min(from + 500, total); i++)
      operations.push({ set: `weighings/w${i}`, data: weighing(i) })
    admin.commit(operations)
  }
})
/**
 * With eight rounds in a day, a station has 8 results for one day and 400 for 50 days, which end
 * before document 192,000. `measure` passes the round alone, so `days` stays 1 unless a caller
 * wraps it.
 */
const oneDay = (round: number, days = 1) =>
  admin.list('weighings', {
    where: [
      ['station', '==', `T${round % stations}`],
      ['at', '>=', at(stations * 80)],
      ['at', '<', new Date(+at(stations * 80) + days * 86_400_000)],
    ],
  })
// This has to run before the next measurement, whose label already calls the same query and would
// otherwise make the index outside the clock.
measure('a station on one day, the first time (makes the index)', 1, oneDay)
measure(`a station on one day (${oneDay(0).length} results)`, 2000, oneDay)
measure(`a station on 50 days (${oneDay(0, 50).length} results)`, 50, (round) => oneDay(round, 50))
const newest = (round: number, limit = 50) =>
  admin.list('weighings', { where: [['station', '==', `T${round % stations}`]], orderBy: ['at', 'desc'], limit })
measure('newest 50 of a station', 500, newest)
const latest = () => admin.list('weighings', { orderBy: ['at', 'desc'], limit: 20 })
measure('newest 20 of all, the first time', 1, latest)
measure('newest 20 of all', 500, latest)
measure('30 stations on one day', 50, () =>
  admin.list('weighings', {
    where: [
      ['station', 'in', Array.from({ length: 30 }, (_, i) => `T${i}`)],
      ['at', '>=', at(stations * 80)],
      ['at', '<', at(stations * 88)],
    ],
  }),
)
measure('count a station', 100, (round) => admin.count('weighings', { where: [['station', '==', `T${round}`]] }))
measure('count all', 3, () => admin.count('weighings'))
measure('read one document', 10_000, (round) => admin.get(`weighings/w${(round * 17) % total}`))
measure('write one document', 5000, (round) => admin.set(`weighings/new${round}`, weighing(round)))
measure('change one field', 5000, (round) => admin.update(`weighings/w${round}`, { fresh: round }))
// Every document has the tries 1 and 2, so 5 matches none and no result can end the search early.
measure('search without an index (an array)', 1, () =>
  admin.list('weighings', { where: [['measured.tries', 'array-contains', 5]] }),
)
admin.store.close()
// `oneDay` reads `admin` when it is called, so it asks the store just opened. The old one is
// closed first.
measure('open the file and find a station', 1, () => {
  admin = new Admin(openStore(file))
  oneDay(5)
})
admin.store.close()
console.log(`${Math.round(statSync(file).size / 1e6)} MB`)
rmSync(folder, { recursive: true })
