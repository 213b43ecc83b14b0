// Each morning: how green the garden's lots are on new satellite pictures.
import { setImmediate as breathe } from 'node:timers/promises'
import type { Operation } from '#backend/documents/admin'
import { greenness } from '#backend/outside/satellite'
import type { Backend } from '#backend/services'
import { CANOPY_STATE, type CanopyState, LOT_CANOPY, type LotCanopy } from '#records/satellite'
import { judgeCanopy } from '#sanluong/satellite/core/canopy'
import { lotId } from '#sanluong/core/lot-key'
import { addDays, today } from '#utils/dates'
import { daily } from '#backend/jobs/index'
import { watchedLots } from './watched-lots'

/** Days of pictures that are kept for each lot. */
const KEPT_DAYS = 365
/** Lots with a year of pictures that are read and written while others wait. */
const BATCH_SIZE = 50

async function watchGarden(backend: Backend) {
  const { documents } = backend
  const now = today()
  const seen = documents.get<CanopyState>(CANOPY_STATE)?.denNgay
  const oldest = addDays(now, -KEPT_DAYS)
  const from = seen && seen > oldest ? addDays(seen, 1) : oldest
  if (from > now) return { lots: 0 }
  const watched = await watchedLots(backend, undefined)
  if (!watched.length) return { lots: 0 }
  const found = await greenness(
    watched.map(({ code, geometry }) => ({ code, geometry })),
    from,
    now,
  )
  for (let at = 0; at < watched.length; at += BATCH_SIZE) {
    const writes = watched.slice(at, at + BATCH_SIZE).map(({ code, soHienTrang }): Operation => {
      const place = `${LOT_CANOPY}/${lotId(code)}`
      const before = (documents.get<LotCanopy>(place)?.obs ?? []).filter(({ d }) => d < from && d > oldest)
      const obs = [...before, ...(found.get(code) ?? [])]
      const data: LotCanopy = { ma: code, soHienTrang, obs, ...judgeCanopy(obs, now) }
      return { set: place, data, merge: true } // what somebody found in the lot stays
    })
    documents.commit(writes)
    await breathe()
  }
  documents.set(CANOPY_STATE, { denNgay: now } satisfies CanopyState)
  return { lots: watched.length }
}

daily('veTinhHangNgay', '04:40', watchGarden)
