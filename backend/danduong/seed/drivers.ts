// What the drivers of the sample company answered to the hand-overs of a season.
import { DRIVER_CONFIRMATIONS, type DriverConfirmation, type Handover } from '#records/handovers'
import { round } from '#utils/numbers'
import { settings } from '#utils/settings'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'

export const driverNames = ['Vũ Văn Lái', 'Hồ Minh Tải', 'Đặng Quốc Vận', 'Bùi Văn Chở', 'Võ Hữu Đường', 'Lâm Văn Xe']

export function confirmations(handovers: { id: string; data: Handover }[]): SampleRecords {
  const chance = dice(handovers.length)
  const records: SampleRecords = {}
  const replaced = new Set(handovers.filter(({ data }) => data.version === 2).map(({ id }) => id.replace(/-2$/, '')))
  for (const { id, data } of handovers) {
    if (replaced.has(id)) continue
    const fate = chance()
    if (fate < 0.05) continue // has not answered
    const vehicle = data.vehicleNo ?? ''
    const late = fate < 0.08
    const less = fate > 0.98
    records[`${DRIVER_CONFIRMATIONS}/${id}`] = {
      ngay: data.ngay,
      driverName: driverNames[parseInt(vehicle) % driverNames.length],
      driverEmail: `taixe.${vehicle.toLowerCase()}@${settings.mailDomain}`,
      kyLuc: new Date(`${data.ngay}T${late ? '09' : '05'}:${15 + Math.floor(40 * chance())}:00Z`),
      gps: {
        lat: round(settings.centre.lat + 0.06 * (chance() - 0.5), 6),
        lng: round(settings.centre.lng + 0.06 * (chance() - 0.5), 6),
      },
      hieuLuc: !(data.version === 2 && fate < 0.5),
      ketQua: less ? 'lech' : 'nhan',
      ...(less && { thucNhan: { nuoc: round(Number(data.nuoc) - 12, 1) }, lyDo: 'Mủ trào khi bơm lên bồn' }),
      ...(late && { kyMuon: true }),
    } satisfies DriverConfirmation
  }
  return records
}
