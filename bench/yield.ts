// The yield of all lots over a season, from the stored records to the finished table: npx tsx bench/yield.ts [days] [lots]
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { lotsAndTeams, rebuildYield, yieldEngine } from '#backend/jobs/yield'
import { makeSeason, seasonDocuments } from '#backend/seed/season'
import { startBackend } from '#backend/server'
import type { Panel } from '#records/panels'
import { LOT_YIELD } from '#records/yield-tables'
import { addDays, today } from '#utils/dates'

const days = Number(process.argv[2] ?? 64)
const lotCount = Number(process.argv[3] ?? 1000)
const to = addDays(today(), -1)
const from = addDays(to, 1 - days)

const teams = Array.from({ length: 12 }, (_, i) => ({ idphongban: `D${i}`, ten_doi: `Đội sản xuất ${i + 1}` }))
const garden: [string, object][] = teams.map((team) => [`cansanluong_doi/${team.idphongban}`, team])
const panels: Panel[] = []
for (let i = 0; i < lotCount; i++) {
  const idphongban = `D${i % 12}`
  const place = { idphongban, idbophan: `${idphongban}.${Math.floor(i / 12) % 6}` }
  const code = `V${i}2012`
  garden.push([`cansanluong_lo/${code}`, { idvc_danhmuc_lo: code, ten_lo: `${i}`, dienTich: 9 + (i % 7), ...place }])
  for (let row = 0; row < 8; row++) {
    const idphiencao = 'ABCD'[row % 4]!
    const idnhanvien = `CN${i * 2 + (row >> 2)}`
    panels.push({
      idvc_phancao: `${code}_${idphiencao}${row}`,
      idvc_danhmuc_lo: code,
      idphiencao,
      idnhanvien,
      ...place,
    })
  }
}

const dataDir = mkdtempSync(join(tmpdir(), 'bench-'))
const backend = await startBackend({ dataDir, timers: false })
const documents = [...garden, ...seasonDocuments(makeSeason({ from, to, teams, panels }))]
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
const { lots } = lotsAndTeams(backend)
const engine = yieldEngine(backend)
const result = await measure(`yield of ${lotCount} lots over ${days} days`, () =>
  engine.allocateFor(from, to, lots, teams),
)
const given = result.lots.reduce((sum, { qk }) => sum + qk, 0)
const missing = result.official - given - result.unalloc - result.choTsc
console.log(`${result.weighings} weighings; of ${result.official.toFixed(0)} kg ${missing.toFixed(2)} unaccounted for`)
await measure('all tables, the first time', () => rebuildYield(backend))
await measure('all tables, the next night', () => rebuildYield(backend))
await measure('read the table of lots', () => backend.documents.list(LOT_YIELD))
await backend.close()
rmSync(dataDir, { recursive: true })
