// The yield of all lots over a season, from the stored records to the finished table: npx tsx bench/yield.ts [days] [lots]
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Admin } from '#backend/documents/admin'
import { openStore } from '#backend/documents/store'
import { makeSeason, seasonDocuments } from '#backend/seed/season'
import type { Panel } from '#records/panels'
import type { LotIndex } from '#sanluong/core/yield-allocate'
import { createYieldEngine, type Condition } from '#sanluong/core/yield-engine'
import { addDays } from '#utils/dates'

const days = Number(process.argv[2] ?? 64)
const lotCount = Number(process.argv[3] ?? 1000)
const from = '2026-10-01'
const to = addDays(from, days - 1)

const teams = Array.from({ length: 12 }, (_, i) => ({ idphongban: `D${i}`, ten_doi: `Đội sản xuất ${i + 1}` }))
const lots: LotIndex = {}
const panels: Panel[] = []
for (let i = 0; i < lotCount; i++) {
  const idphongban = `D${i % 12}`
  const place = { idphongban, idbophan: `${idphongban}.${Math.floor(i / 12) % 6}` }
  const code = `V${i}2012`
  lots[code] = { ten_lo: `${i}`, dienTich: 9 + (i % 7), ...place }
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

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const admin = new Admin(openStore(join(folder, 'documents.db')))
const documents = seasonDocuments(makeSeason({ from, to, teams, panels }))
for (let at = 0; at < documents.length; at += 500)
  admin.commit(documents.slice(at, at + 500).map(([path, data]) => ({ set: path, data })))

const engine = createYieldEngine()
engine.init({
  db: {
    list: async <T>(name: string, where?: Condition[]) => admin.list<T>(name, { where }),
    get: async <T>(path: string) => admin.get<T>(path) ?? undefined,
  },
})
async function measure<Result>(what: string, work: () => Promise<Result>) {
  const start = performance.now()
  const result = await work()
  console.log(`${what.padEnd(50)}${(performance.now() - start).toFixed(0).padStart(8)} ms`)
  return result
}
const { weighings } = await measure(`read ${days} days`, () => engine.load(from, to))
const result = await measure(`yield of ${lotCount} lots`, () => engine.allocateFor(from, to, lots, teams))
await measure('accepted rubber of all workers', () => engine.allocateByWorkerPhanCao(from, to, teams))
const given = result.lots.reduce((sum, { qk }) => sum + qk, 0)
const missing = result.official - given - result.unalloc - result.choTsc
console.log(`${weighings} weighings; of ${result.official.toFixed(0)} kg ${missing.toFixed(2)} unaccounted for`)
admin.store.close()
rmSync(folder, { recursive: true })
