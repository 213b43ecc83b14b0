// Land titles of the sample company: parcels of some lots each, with the corners that a survey extract would have.
import { sampleTeams } from '#backend/seed/organisation'
import type { Backend } from '#backend/services'
import { LAND_TITLES, type LandTitle, type PlanePoint, TITLE_SCANS, type TitleKind } from '#records/land-titles'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { VN2000 } from '#sanluong/land-titles/core/vn2000'
import { addDays, showDay, today } from '#utils/dates'
import type { Position } from '#utils/map/geo'
import { round, showNumber, sum } from '#utils/numbers'
import { makeGardens, unitId, wholeCompany } from './garden'
import type { SampleRecords } from '#backend/seed/index'
import { attachPaper } from '#backend/seed/papers'

/**
 * Gives every sample team four titles, each with an attached paper and a record under the same
 * name. The lots and their map come from makeGardens; each title takes a run of the team's lots,
 * and the first also gets corners by way of planePoint. Those rounded corners are turned back into
 * latitude and longitude, so the printed table and the stored ring rest on the same numbers. Both
 * directions must use this meridian, and the paper spells it out by hand as 106 degrees 15
 * minutes, so the two change together.
 */
const MERIDIAN = 106.25

/** Where a point of the map lies in the plane: from a guess to the centimetre. */
function planePoint([lng = 0, lat = 0]: Position): PlanePoint {
  // Here x runs north and y runs east. The guess starts on the central meridian, where the easting
  // is 500,000 m.
  let [x, y] = [lat * 110_600, 500_000]
  for (let step = 0; step < 6; step++) {
    // Only the way from plane to map is called, so each round converts the guess and moves it by
    // what is still missing, with degrees turned into metres. A degree of longitude shrinks with
    // the cosine of the latitude. An error of 0.001 degrees north moves x by 110.6 m.
    const got = VN2000.toWgs84(x, y, MERIDIAN)
    x += (lat - got.lat) * 110_600
    y += (lng - got.lng) * 111_320 * Math.cos((lat * Math.PI) / 180)
  }
  return { x: round(x, 2), y: round(y, 2) }
}

/** Kind, number, issuing authority, days to the end of its term. */
const papers: [TitleKind, string, string, number | null][] = [
  ['gcn', 'CX 41', 'Sở Tài nguyên và Môi trường', null],
  ['hdthue', 'HĐ-TĐ 7', 'Sở Tài nguyên và Môi trường', 47],
  ['qdgiao', 'QĐ-UBND 12', 'Ủy ban nhân dân tỉnh', null],
  ['hdthue', 'HĐ-TĐ 3', 'Sở Tài nguyên và Môi trường', -20],
]

export async function sample(backend: Backend): Promise<SampleRecords> {
  const day = today()
  const year = Number(day.slice(0, 4))
  const { lots, map } = makeGardens(wholeCompany, day)
  const records: SampleRecords = {}
  for (const [order, team] of sampleTeams.entries())
    for (const [at, [loai, number, coQuanCap, ends]] of papers.entries()) {
      // The first title takes lot 0, the next ones lots 6 to 11, 12 to 17 and 18 to 23, so no lot
      // is in two titles and lots 1 to 5 have none.
      const own = lots.filter(({ idphongban }) => idphongban === unitId(team)).slice(at * 6, at * 6 + (at ? 6 : 1))
      const soHieu = `${number}${order}${String(137 * (at + 3)).padStart(4, '0')}`
      // The team's order is the second digit of the day, which gives 10 to 19 for orders 0 to 9
      // only.
      const ngayCap = `${year - 12 + at}-0${3 + at}-1${order}`
      const loCodes = own.map((lot) => lot.idvc_danhmuc_lo)
      const dienTich = round(sum(own.map((lot) => Number(lot.dienTich))) * 1.01, 4)
      // A certificate covers one lot, whose outline is the legal one as well.
      const outline = at ? undefined : map.features[lots.indexOf(own[0]!)]?.geometry
      // The map feature is found by the lot's place in the list, so features and lots must keep
      // the same order. The last point of a ring repeats the first and is dropped here; the record
      // closes the ring again.
      const corners = outline?.type === 'Polygon' ? (outline.coordinates as Position[][])[0]!.slice(0, -1) : []
      const pts = corners.map(planePoint)
      const { latlngs } = VN2000.ringToWgs84(pts, MERIDIAN, 3)
      const kind = {
        gcn: 'Giấy chứng nhận quyền sử dụng đất',
        hdthue: 'Hợp đồng thuê đất',
        qdgiao: 'Quyết định giao đất',
      }
      const scan = await attachPaper(backend, `${TITLE_SCANS}/mau-${team}-${at + 1}`, ngayCap, [
        kind[loai as keyof typeof kind],
        `Số hiệu: ${soHieu}`,
        `Ngày cấp: ${showDay(ngayCap)}`,
        `Cơ quan cấp: ${coQuanCap}`,
        `Thời hạn: ${ends === null ? 'Lâu dài' : showDay(addDays(day, ends))}`,
        `Diện tích: ${showNumber(dienTich * 10_000, 0)} m2`,
        `Thửa đất số: ${11 + at}`,
        `Tờ bản đồ số: ${order + 2}`,
        'Mục đích sử dụng: Đất trồng cây lâu năm',
        ...(pts.length ? ['Kinh tuyến trục: 106 độ 15 phút', 'Múi chiếu: 3 độ'] : []),
        ...pts.map(({ x, y }, row) => `${row + 1} ${x.toFixed(2)} ${y.toFixed(2)}`),
      ])
      const at2 = `${ngayCap}T03:00:00.000Z`
      const by = { createdAt: at2, createdBy: 'admin', createdByName: 'Lê Minh Quản' }
      // Terms count from today, so one lease has 47 days left and another ended 20 days ago,
      // whenever the seed runs. An empty thoiHan means no end.
      records[`${LAND_TITLES}/mau-${team}-${at + 1}`] = {
        soHieu,
        loai,
        ngayCap,
        coQuanCap,
        dienTich,
        thoiHan: ends === null ? '' : addDays(day, ends),
        ghiChu: '',
        loCodes,
        loKeys: loCodes.map(lotKeyOf),
        files: [{ ten: scan.ten, url: scan.url, path: scan.duong, size: scan.co }],
        ranh: pts.length ? { he: 'VN-2000', ktt: MERIDIAN, mui: 3, pts, ring: [...latlngs, latlngs[0]!] } : null,
        ...by,
        updatedAt: at2,
        updatedBy: by.createdBy,
        updatedByName: by.createdByName,
        source: 'app-sanluong',
      } satisfies LandTitle
    }
  return records
}
