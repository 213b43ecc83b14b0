// Where the sample company's reception points and cameras stand, and how green its lots are.
import { sampleTeams } from '#backend/seed/organisation'
import { sampleDevices } from '#backend/outside/cameras'
import type { Backend } from '#backend/services'
import { type Camera, CAMERAS } from '#records/cameras'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { RECEPTION_PLACES, type ReceptionPlace } from '#records/reception-places'
import type { ReceptionPoint } from '#records/units'
import { teams } from '#records/teams'
import { round } from '#utils/numbers'
import { unitId } from './garden'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Places reception points and cameras from the stored lots, then runs a daily job before handing
 * the records back. Lots and points must be stored beforehand, since the positions are worked out
 * from them. Both kinds of place use the same helper, which finds the middle between two
 * neighbours in a list of lots.
 */
const by = { updatedBy: 'admin', updatedByName: 'Lê Minh Quản' }

export async function sample(backend: Backend): Promise<SampleRecords> {
  const { documents } = backend
  const records: SampleRecords = {}
  const updatedAt = new Date().toISOString()
  const lots = documents.list<Lot>(COL.lo).map(({ data }) => data)
  const points = documents.list<ReceptionPoint>(COL.to).map(({ data }) => data)

  /** On the road between two lots. */
  const between = (some: Lot[], at: number) => {
    // The last lot of a list has no next one and is paired with itself, which gives its own
    // position.
    const both = [some[at], some[at + 1] ?? some[at]]
    const middle = (of: (lot: Lot | undefined) => unknown) => round((Number(of(both[0])) + Number(of(both[1]))) / 2, 7)
    return { lat: middle((lot) => lot?.viDo), lng: middle((lot) => lot?.kinhDo) }
  }
  for (const [order, { idbophan, idphongban, ten_to = '' }] of points.entries()) {
    const own = lots.filter((lot) => lot.idbophan === idbophan)
    // Points without lots have nowhere to stand. Of the others, those at order 12, 25 and so on
    // are left out too.
    if (!own.length || order % 13 === 12) continue // some are still to be entered
    // The main point lies half way down the list: with 9 lots, between those at index 4 and 5.
    const diem = [{ ...between(own, Math.floor(own.length / 2)), ten: '' }]
    if (order % 9 === 4) diem.push({ ...between(own, 1), ten: 'Điểm mùa mưa' })
    records[`${RECEPTION_PLACES}/${idbophan}`] = {
      idbophan,
      idphongban,
      ten: ten_to,
      diem,
      updatedAt,
      ...by,
    } satisfies ReceptionPlace
  }

  for (const [order, { serial, ten, kenh }] of sampleDevices.slice(0, 5).entries()) {
    // In the garden that its name tells.
    const team = sampleTeams.find((prefix) => ten.includes(teams[prefix])) ?? 'VA'
    // Keeps places in the full list rather than the lots themselves, because between looks up the
    // neighbour there.
    const own = lots.flatMap(({ idphongban }, at) => (idphongban === unitId(team) ? [at] : []))
    // Three tenths of the way into the team's lots: of 20 lots, the one at index 6. A team without
    // lots falls back on the camera's own order.
    const index = own[Math.floor(own.length * 0.3)] ?? order
    const lot = lots[index]
    if (!lot) break
    const road = between(lots, index)
    // At the edge of the lot: its name stands in its middle.
    const beside = (edge: number, middle: unknown) => round(edge * 0.7 + Number(middle) * 0.3, 7)
    // Each coordinate is seven parts road and three parts lot middle, so the camera stands inside
    // the edge. The fifth camera gets an empty serial.
    records[`${CAMERAS}/cam-${order + 1}`] = {
      ten,
      serial: order === 4 ? '' : serial,
      kenh,
      lat: beside(road.lat, lot.viDo),
      lng: beside(road.lng, lot.kinhDo),
      loCode: lot.idvc_danhmuc_lo,
      loName: lot.ten_lo ?? '',
      ghiChu: 'Camera mẫu',
      createdAt: updatedAt,
      createdBy: 'admin',
      updatedAt,
      ...by,
    } satisfies Camera
  }

  // The records above are not stored by this function, and the caller receives them only once the
  // job is done. If the job fails, none are returned.
  await backend.runJob('veTinhHangNgay')
  return records
}
