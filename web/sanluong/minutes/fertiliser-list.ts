// The minutes of a year with what the teams' diary says: figures, table and Excel.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { showAlert, showConfirm } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { tiles } from '#components/tables/tiles'
import { unroll } from '#components/tables/unroll'
import { GARDEN_VISITS } from '#records/lot-visits'
import { amountsByKind, applicationNumber } from '#sanluong/fertiliser/calculations'
import { TEN, FERTILISER_LETTERS } from '#sanluong/fertiliser/constants'
import { resultOf } from '#sanluong/visits/core/results'
import { showDay, thisMoment } from '#utils/dates'
import { deleteDoc, doc } from '#utils/db'
import { showNumber } from '#utils/numbers'
import { DIARY_VERDICTS, withoutSign } from './core/fertiliser-form'
import { doPhu } from './core/reconciliation'
import { isOpen, editFertiliserMinutes, xoaForm } from './fertiliser-form'
import {
  fertiliserFilter,
  fertiliserYear,
  type ListedMinutes,
  listedMinutes,
  loadFertiliserYear,
  reconciliationOf,
  teamDiary,
  teamMinutes,
} from './fertiliser-state'
import { hostPage, mayChangeMinutes, pointName, teamName } from './host'
import { changeButtons, conclusion, proofOf, searchField, teamFilter } from './list-parts'

/**
 * Made once for the module and not inside fertiliserList, so that every redraw of the table goes
 * through the same `more`.
 */
const more = unroll()

/**
 * Works on the loaded year only: the id is looked up there, the right is checked, the person
 * confirms, and the row leaves the screen once the database has accepted the deletion. The list is
 * not read again afterwards.
 */
export async function deleteFertiliserMinutes(id: string): Promise<void> {
  const one = fertiliserYear.minutes.find((minutes) => minutes.id === id)
  // An id that is not among the loaded minutes ends here without a message, for instance after a
  // second tap when the row is already gone.
  if (!one) return
  // The right is checked before the question, so nobody confirms a deletion that is then refused.
  if (!mayChangeMinutes(one)) return showAlert('Chỉ người lập hoặc admin mới xoá được.')
  if (!(await showConfirm(`Xoá biên bản giám sát lô ${one.loCode} ngày ${showDay(one.ngay)}?`))) return
  try {
    await deleteDoc(doc(hostPage.db, GARDEN_VISITS, id))
  } catch (error) {
    // Returning here leaves the row in the list and the form as it was, since nothing was deleted.
    return showAlert(`Lỗi xoá: ${reasonOf(error)}`)
  }
  // The list is taken from fertiliserYear again after the wait and not from a copy made before it,
  // so a reading that ended meanwhile keeps its rows and loses only this one.
  fertiliserYear.minutes = fertiliserYear.minutes.filter((minutes) => minutes.id !== id)
  // Minutes that are open for correction must leave the form too, else it would go on holding a
  // record that no longer exists.
  if (isOpen(id)) xoaForm(true)
  redraw()
}

/**
 * Writes the rows that the screen's filters leave, from a fresh reading of the year. It waits
 * twice, for the report module and for the data, and stops with a message if the module does not
 * load.
 */
export async function xuatExcel(): Promise<void> {
  // The report module is fetched at the first export and not with the page. A failed fetch becomes
  // undefined, so it ends in the message below and not in an unhandled rejection.
  const report = await import('#utils/papers/excel-report').catch(() => undefined)
  if (!report) return showAlert('Chưa tải xong bộ xuất Excel — chờ vài giây rồi thử lại.')
  // Passed on explicitly because loadFertiliserYear without an argument reads the current year,
  // which need not be the one on the page.
  const { nam } = fertiliserYear
  await loadFertiliserYear(nam) // people sign it: with what others have corrected meanwhile
  // Called once for the supervisors' count and once for the diary, so both groups have one column
  // per letter in the same order as amountsByKind gives the values.
  const kinds = (nhom: string) => FERTILISER_LETTERS.map((ten) => ({ ten, rong: 7, kieu: 'so' as const, nhom }))
  // Cells belong to columns by position: six leading ones, four counted amounts, four from the
  // diary and four closing ones make 18 in `cot` and in each row of `dong`. A change to one needs
  // the same change in the other. Minutes without diary amounts get a blank per letter, else the
  // verdict would slide into the diary's columns. listedMinutes gives the newest first in an array
  // of its own, so reversing it numbers the oldest 1 and leaves the screen's order alone.
  await report.BaoCaoExcel.xuat({
    tenTep: `Giam_sat_bon_phan_${nam}.xlsx`,
    sheet: `GiamSat_${nam}`,
    huong: 'ngang',
    tieuDe: `TỔNG HỢP BIÊN BẢN GIÁM SÁT BÓN PHÂN HIỆN TRƯỜNG NĂM ${nam}`,
    phuDe: teamName(fertiliserFilter.team) || 'Toàn công ty',
    donVi: 'Đơn vị tính: bao (50 kg), ha',
    ky: ['NGƯỜI DUYỆT', 'NGƯỜI LẬP BIỂU'],
    ngay: thisMoment(),
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Ngày', rong: 10, kieu: 'ma' },
      { ten: 'Đội', rong: 6, kieu: 'ma' },
      { ten: 'Điểm tiếp nhận', rong: 9, kieu: 'chu' },
      { ten: 'Lô', rong: 12, kieu: 'ma' },
      { ten: 'Lần', rong: 5, kieu: 'ma' },
      ...kinds('GIÁM SÁT (bao)'),
      ...kinds('ĐỘI GHI (bao)'),
      { ten: 'Đối chiếu', rong: 16, kieu: 'chu' },
      { ten: 'Kết luận', rong: 9, kieu: 'chu' },
      { ten: 'Người giám sát', rong: 20, kieu: 'chu' },
      { ten: 'Nhận xét', rong: 26, kieu: 'chu', xuong: true },
    ],
    dong: listedMinutes()
      .reverse()
      .map(({ one, against }, at) => [
        at + 1,
        showDay(one.ngay),
        one.doi ?? '',
        pointName(one.idbophan),
        one.loCode,
        applicationNumber(one.lan),
        ...amountsByKind(one.bao),
        ...(against?.doi ?? FERTILISER_LETTERS.map(() => '')),
        against ? withoutSign(DIARY_VERDICTS[against.kq].label) : '',
        resultOf(one.ketLuan).n,
        [one.createdByName, one.thanhVien].filter(Boolean).join(', '),
        one.ghiChu ?? '',
      ]),
  })
}

/**
 * Hidden wherever a record is itself called `one`, as in deleteFertiliserMinutes and in the rows
 * of the export; call it only outside those.
 */
const one = (value: number) => showNumber(value, 1)

/**
 * Follows the team filter alone. The result and text filters narrow the table but not these
 * numbers, so the tiles can say 12 minutes above a table of 3.
 */
function figures() {
  const minutes = teamMinutes()
  // Without the diary no verdict is worked out, since every comparison would run against an empty
  // diary and blame the teams for not writing.
  const verdicts = fertiliserYear.noDiary ? [] : minutes.map((record) => reconciliationOf(record).kq)
  // A dash stands for "not known" and 0 for "none". With the verdicts khop, lech, khacngay and
  // chuaghi, one of each, the tiles show 1, 2 and 1, because the middle one adds two keys.
  const count = (...keys: string[]) =>
    fertiliserYear.noDiary ? '–' : verdicts.filter((key) => keys.includes(key)).length
  // Both sides are cut to the same team; minutes of one team against the diary of all would push
  // the coverage down.
  const { tong, gs, pt } = doPhu(minutes, teamDiary())
  // `read` turns false only when something could not be read and no minutes are held, so that a
  // count of 0 is not taken for a real one.
  return tiles(
    [
      { label: 'biên bản giám sát', value: minutes.length },
      { label: 'khớp nhật ký đội', value: count('khop') },
      { label: 'lệch / đội ghi ngày khác', value: count('lech', 'khacngay') },
      { label: 'đội chưa ghi nhật ký', value: count('chuaghi') },
      {
        label: `độ phủ: ${gs}/${tong} lần bón đội ghi có giám sát`,
        value: fertiliserYear.noDiary ? '–' : `${one(pt)}%`,
      },
    ],
    'Giám sát bón phân',
    { read: !fertiliserYear.problem || fertiliserYear.minutes.length > 0 },
  )
}

/**
 * `against` is missing while the diary could not be read, and `against.doi` may be missing too;
 * each cell below has to bear both.
 */
function row({ one: minutes, against }: ListedMinutes, readOnly: boolean) {
  // Compared with the diary kind by kind. Counted 5, 0, 0, 0 against 4, 0, 0, 0 gives a red "5 /
  // 4" and three plain "0 / 0"; where the diary has no amount the cell shows a dash and is not
  // marked.
  const counted = amountsByKind(minutes.bao)
  const verdict = against && DIARY_VERDICTS[against.kq]
  // The lot stands twice: within the first cell for narrow screens, hidden from Bootstrap's lg
  // width up and on paper, and in a cell of its own. The diary's day is added to the verdict only
  // for khacngay, where it differs from the day of the minutes.
  return html`<tr>
    <td><span class="d-lg-none no-print fw-bold">${minutes.loCode} · </span>${showDay(minutes.ngay)}</td>
    <td data-label="Đội">${minutes.doi || teamName(minutes.idphongban)}</td>
    <td>${pointName(minutes.idbophan)}</td>
    <td class="k-off"><b>${minutes.loCode}</b></td>
    <td data-label="Lần">${applicationNumber(minutes.lan)}</td>
    ${FERTILISER_LETTERS.map((name, kind) => {
      const theirs = against?.doi?.[kind]
      const wrong = theirs !== undefined && theirs !== counted[kind]
      return html`<td class=${wrong ? 'k-num text-danger fw-bold' : 'k-num'} data-label=${name}>
        ${counted[kind]} / ${theirs ?? '–'}
      </td>`
    })}
    <td>
      ${
        verdict &&
        html`<span class=${verdict.look}>${withoutSign(verdict.label)}</span> ${
            against.kq === 'khacngay' ? showDay(against.ngayDoi) : nothing
          }`
      }
    </td>
    <td>${conclusion(minutes.ketLuan)}</td>
    <td>${proofOf(minutes)}</td>
    <td>${minutes.createdByName}${minutes.thanhVien ? html`<br /><small>${minutes.thanhVien}</small>` : nothing}</td>
    ${readOnly ? nothing : html`<td class="k-end">${changeButtons(minutes, editFertiliserMinutes, deleteFertiliserMinutes)}</td>`}
  </tr>`
}

/**
 * `readOnly` takes away the column of change buttons, in the heading and in each row alike, so the
 * two must be changed together.
 */
export function fertiliserList(readOnly: boolean) {
  // Only an empty year that was read without a problem may say that there are no minutes yet.
  // After a failed reading the table is drawn instead, and its single row says that the minutes
  // could not be read.
  if (!fertiliserYear.minutes.length && !fertiliserYear.problem)
    return html`<div id="bpgsDs">
      ${figures()}
      <p class="mt-3">
        Chưa có biên bản giám sát bón phân nào năm
        ${fertiliserYear.nam}.${
          readOnly ? ' Tổ giám sát lập biên bản ở app Giám sát khai thác mủ → tab 🧪 Giám sát bón phân.' : nothing
        }
      </p>
    </div>`
  // An empty result filter lets all verdicts through. While the diary is unread the rows have no
  // verdict, so choosing one leaves the table empty.
  const rows = listedMinutes()
  // The 14 used below is the full width: five columns before the amounts, four amounts and five
  // after them, the last of which is missing when reading only.
  return html`<div id="bpgsDs">
    ${figures()}
    <section class="card mt-3">
      <div class="card-header k-bar align-items-center">
        ${teamFilter('bpgsLDoi', fertiliserFilter)}
        ${filterSelect(
          'bpgsLKq',
          'Lọc theo kết quả đối chiếu',
          choices(
            Object.entries(DIARY_VERDICTS).map(([value, { label }]) => ({ value, label: withoutSign(label) })),
            fertiliserFilter.result,
            'Mọi kết quả đối chiếu',
          ),
          (value) => (fertiliserFilter.result = value as typeof fertiliserFilter.result),
        )}
        ${searchField('bpgsTim', fertiliserFilter)}
        <span class="k-push"
          >${busyButton('📥 Xuất Excel', xuatExcel, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}</span
        >
      </div>
      <div class="k-scroll">
        <table class="table table-hover k-table k-tight k-stack">
          <thead>
            <tr>
              <th>Ngày</th>
              <th>Đội</th>
              <th>Điểm tiếp nhận</th>
              <th>Lô</th>
              <th>Lần</th>
              ${FERTILISER_LETTERS.map((name, kind) => html`<th class="k-num" title=${TEN[kind]!}>${name} GS / đội</th>`)}
              <th>Đối chiếu</th>
              <th>Kết luận</th>
              <th>Bằng chứng</th>
              <th>Người lập</th>
              ${readOnly ? nothing : html`<th class="k-end"></th>`}
            </tr>
          </thead>
          <tbody>
            ${
              rows.length
                ? more(rows, 14, (listedRow) => row(listedRow, readOnly), 'biên bản')
                : html`<tr>
                    <td colspan="14">
                      ${fertiliserYear.problem && !fertiliserYear.minutes.length ? 'Chưa đọc được biên bản.' : 'Không có biên bản nào khớp bộ lọc.'}
                    </td>
                  </tr>`
            }
          </tbody>
        </table>
      </div>
    </section>
  </div>`
}
