// What the factories' weighbridge recorded for some days, in total and by team.
import { HARVEST } from '#records/harvest'
import { type StoredDocument, FirestoreService } from '#utils/documents/firestore-service'
import { publish } from '#utils/modules'
import { areaOf } from '#eudr/blending/core/tanks'

/** Older imports wrote the first one, and named the day differently. */
const COLLECTIONS = ['HarvestData', HARVEST]
const DAYS = ['importDate', 'date']

const number = (value: unknown) => Number(value) || 0

export const EudrWex = {
  /** An empty end leaves the range open, an empty factory takes all. Fails when nothing could be read. */
  async fetchRange(from = '', to = '', factory = ''): Promise<StoredDocument[]> {
    for (const name of COLLECTIONS) {
      const found = new Map<string, StoredDocument>()
      for (const day of from || to ? DAYS : ['']) {
        const where = [from && [day, '>=', from], to && [day, '<=', to]].filter((one) => !!one) as [
          string,
          string,
          string,
        ][]
        for (const record of await FirestoreService.getDocs(name, { where })) found.set(record.id, record)
      }
      if (found.size)
        return [...found.values()].filter(({ wexDvcs, replaced }) => !replaced && belongs(wexDvcs, factory))
    }
    return []
  },

  async summary(from = '', to = '', factory = '') {
    const records = await EudrWex.fetchRange(from, to, factory)
    const total = { muNuoc: 0, quyKho: 0, records: records.length }
    const byUnit: Record<string, { muNuoc: number; quyKho: number }> = {}
    for (const { muNuoc, qkMuNuoc, quyKho, tongQKho, donVi, idphongban } of records) {
      const unit = (byUnit[donVi || idphongban || '—'] ??= { muNuoc: 0, quyKho: 0 })
      for (const sum of [total, unit]) {
        sum.muNuoc += number(muNuoc)
        sum.quyKho += number(qkMuNuoc ?? quyKho ?? tongQKho)
      }
    }
    return { total, byUnit }
  },
}

function belongs(site: unknown, factory: string) {
  const code = String(site ?? '').toUpperCase()
  return !factory || !code || code === factory.toUpperCase() || code === areaOf('', factory.toUpperCase())
}

publish({ EudrWex })
