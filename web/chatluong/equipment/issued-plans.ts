// The register and its plans as they were issued for a year, with supplements. What was issued never changes.
import { html, nothing } from 'lit-html'
import { markupOf } from '#components/print/markup'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask, askReason } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { EQUIPMENT_PLANS, type EquipmentPlan } from '#records/equipment-sheets'
import { controlPlanOf, TB_VIEC } from '#chatluong/equipment/core/control-plan'
import { deviceConformity, sortWithParts, declaredFigure } from '#chatluong/equipment/core/devices'
import { cycleText, monthsText, scheduleOf } from '#chatluong/equipment/core/schedule'
import { devices } from './equipment'
import { equipment } from '#chatluong/frame/page'
import { formPage } from '#chatluong/frame/paper'
import { showReportPreview } from '#chatluong/frame/preview'
import { copyOf } from '#chatluong/register-frame/register-book'
import { collection, db, doc, getDocsFromServer, query, runTransaction, type Transaction, where } from '#utils/db'
import { followCurrent, showDay, thisMoment, today, yearsBack, thisYear } from '#utils/dates'

/**
 * The year that the page shows. Functions that wait keep their own copy of it, because the select
 * can change it meanwhile.
 */
let year = thisYear()
const follow = followCurrent(thisYear)
/**
 * Undefined until the year has been read, which shows as a skeleton without buttons; an empty
 * array means that the year was read and has no version.
 */
let versions: EquipmentPlan[] | undefined
let problem = ''

/**
 * The list is dropped only when the year has moved on. Coming back to the same year shows the
 * known versions while they are read again.
 */
export function open() {
  const now = follow(year)
  if (now !== year) versions = undefined
  year = now
  return bnNapBan()
}

const table = collection(db, EQUIPMENT_PLANS)
/**
 * Asks the server and not the local cache, because the answer decides which numbers are taken and
 * which versions go out of force; without a connection it fails instead of giving an old list. The
 * parameter hides the page's `year`, so callers can ask for the year that they started with.
 */
async function versionsOf(year: number) {
  const found = await getDocsFromServer(query(table, where('nam', '==', year)))
  return found.docs.map((one) => ({ ...one.data(), id: one.id }) as EquipmentPlan)
}

/** The version as it is stored, if it still is the one that the person looks at: a new draft may have its id. */
async function seenIn(transaction: Transaction, { id, trangThai, createdAt }: EquipmentPlan) {
  // Read through the transaction, so that a change by someone else before the commit makes the
  // transaction run again, with this check.
  const stored = await transaction.get(doc(table, id))
  const now = stored.data() as EquipmentPlan | undefined
  // The status reveals an approval or a replacement, `createdAt` a version that was deleted and
  // drawn up again under the same id. A deleted one has no data, so its status is undefined and
  // differs as well.
  if (now?.trangThai !== trangThai || now.createdAt !== createdAt)
    throw new Error('bản này đã được duyệt, thay hoặc xóa trên máy khác.')
  return stored.ref
}

/**
 * Reads the year in view and redraws. An answer or a failure for a year that was left meanwhile is
 * dropped. A failure keeps the earlier `versions`, so whoever goes on after calling this has to
 * look at `problem`, as `print` does.
 */
async function bnNapBan() {
  const asked = year
  try {
    const found = await versionsOf(asked)
    if (asked !== year) return
    // Highest number first: `current` and the number of the next supplement both rely on it.
    versions = found.sort((a, b) => (b.lan || 0) - (a.lan || 0))
    problem = ''
  } catch (error) {
    if (asked === year) problem = `Không đọc được: ${reasonOf(error)}`
  }
  redraw()
}

/**
 * Takes the highest number that is not obsolete. With supplement 1 in force and supplement 2 a
 * draft it is the draft, so approving and deleting apply to that one first. Undefined when nothing
 * was read or all are obsolete.
 */
const current = () => versions?.find(({ trangThai }) => trangThai !== 'obsolete')
/**
 * The label and the look for each `trangThai`; a new status needs an entry here, since the list
 * and the print take theirs without a fallback.
 */
const states = {
  draft: ['Bản nháp — chờ duyệt', 'k-st warn'],
  active: ['Đang hiệu lực', 'k-st ok'],
  obsolete: ['Hết hiệu lực', 'k-st'],
} as const
/** What is in force is for the approvers to take away. */
const mayDelete = ({ trangThai }: EquipmentPlan) => trangThai === 'draft' || me.may('quality.approve')
/**
 * The first issue has the number 0, which is falsy; 2 gives "Bổ sung lần 2".
 */
const nameOf = ({ lan }: Pick<EquipmentPlan, 'lan'>) => (lan ? `Bổ sung lần ${lan}` : 'Ban hành lần đầu')
const quiet = { look: 'btn btn-outline-secondary' }

/**
 * The buttons need the right to write and a list that was read. Approval further needs a draft and
 * 'quality.approve'. The next number is one above the highest stored: with 0 and 1 there,
 * supplement 2 is offered, even if both are obsolete.
 */
export function view() {
  const years = yearsBack({ ahead: 1 })
  const one = current()
  const may = me.writes
  return html`<div class="k-bar align-items-center mb-2">
      <label for="bnNam">Năm</label>
      <select
        class="form-select w-auto"
        id="bnNam"
        @change=${({ target }: Event) => {
          year = +(target as HTMLSelectElement).value
          versions = undefined
          redraw()
          void bnNapBan()
        }}
      >
        ${choices(years, String(year))}
      </select>
      ${
        may && versions
          ? html`<div class="d-flex flex-wrap gap-2 k-push">
              ${one?.trangThai === 'draft' && me.may('quality.approve') ? busyButton('✅ Duyệt ban hành', bnDuyet) : nothing}
              ${one && mayDelete(one) ? busyButton('🗑 Xóa bản này', bnXoa, { look: 'btn btn-outline-danger' }) : nothing}
              ${
                versions.length
                  ? busyButton(`+ Bổ sung lần ${versions[0]!.lan + 1}`, () => bnChot(versions![0]!.lan + 1), quiet)
                  : busyButton(`📌 Chốt danh mục & kế hoạch ${year}`, () => bnChot(0))
              }
            </div>`
          : nothing
      }
    </div>
    ${
      problem
        ? failure(problem, 'Kiểm tra mạng rồi thử lại.', () => void bnNapBan())
        : !versions
          ? skeleton()
          : versions.length
            ? list(versions)
            : empty(`Năm ${year} chưa có bản nào`)
    }`
}

/**
 * The print button hands over the id and not the version, because `print` reads the versions again
 * and looks it up among the new ones.
 */
const list = (all: readonly EquipmentPlan[]) =>
  html`<div class="card k-scroll">
    <table class="table table-hover k-table k-stack mb-0">
      <thead>
        <tr>
          <th>Bản</th>
          <th>Trạng thái</th>
          <th class="k-num">Thiết bị</th>
          <th>Lập</th>
          <th>Duyệt</th>
          <th>Lý do</th>
          <th></th>
        </tr>
      </thead>
      <tbody>
        ${all.map((one) => {
          const [state, look] = states[one.trangThai]
          return html`<tr>
            <td><b>${nameOf(one)}</b></td>
            <td><span class=${look}>${state}</span></td>
            <td class="k-num" data-label="Thiết bị">${one.thietBi.length}</td>
            <td data-label="Lập">${showDay(one.ngayLap)} ${one.nguoiLapTen}</td>
            <td data-label=${one.ngayDuyet ? 'Duyệt' : nothing}>${showDay(one.ngayDuyet)} ${one.nguoiDuyetTen}</td>
            <td class="k-wrap">${one.lyDo}</td>
            <td>${busyButton('🖨 Xem / in', () => print(one.id), { look: 'btn btn-link p-0' })}</td>
          </tr>`
        })}
      </tbody>
    </table>
  </div>`

/** The devices as they were, with the months of the year. */
async function print(id: string) {
  await bnNapBan() // it may have been approved meanwhile
  const one = versions?.find((version) => version.id === id)
  // A version deleted meanwhile is not found, and after a failed reading the old list would still
  // hold it. In both cases nothing is printed, and the redrawn page shows the state or the
  // failure.
  if (!one || problem) return
  // Keyed by device, because the table follows the order of `sortWithParts` and not that of the
  // schedule. A device without a row there gets dashes.
  const schedule = new Map(scheduleOf(one.thietBi, one.nam).map((row) => [row.device.id, row]))
  // Counts instruments, not their parts: a balance is 1, its part has an empty cell and a dash
  // before the name, and the next instrument is 2. The rows must therefore be built in the order
  // in which they are printed.
  let number = 0
  showReportPreview(
    formPage({
      title: `Danh mục và kế hoạch thiết bị ${one.nam} — ${nameOf(one)}`,
      code: 'TB-LICH',
      signedOn: one.ngayDuyet,
      heading: `DANH MỤC VÀ KẾ HOẠCH KIỂM SOÁT THIẾT BỊ NĂM ${one.nam}`,
      line: [nameOf(one), states[one.trangThai][0], one.ngayDuyet && `ban hành ${showDay(one.ngayDuyet)}`, one.lyDo]
        .filter(Boolean)
        .join(' · '),
      wide: true,
      signs: [
        ['NGƯỜI LẬP', one.nguoiLapTen],
        ['PHÊ DUYỆT', one.nguoiDuyetTen ?? ''],
      ],
      body: markupOf(
        html`<table>
          <thead>
            <tr>
              <th rowspan="2">TT</th>
              <th rowspan="2">Tên thiết bị</th>
              <th rowspan="2">Mã số</th>
              <th rowspan="2">U</th>
              <th rowspan="2">Yêu cầu</th>
              <th rowspan="2">Kết luận</th>
              ${TB_VIEC.map(({ tat }) => html`<th colspan="2">${tat}</th>`)}
            </tr>
            <tr>
              ${TB_VIEC.map(
                () =>
                  html`<th>Tháng</th>
                    <th>Chu kỳ</th>`,
              )}
            </tr>
          </thead>
          <tbody>
            ${sortWithParts(one.thietBi).map(({ e, con }) => {
              const row = schedule.get(e.id)
              return html`<tr>
                <td class="c">${con ? '' : ++number}</td>
                <td>${con ? '- ' : ''}${e.name}</td>
                <td class="c">${e.code}</td>
                <td class="c">${declaredFigure(e.uValue)}</td>
                <td class="c">${declaredFigure(e.reqValue)}</td>
                <td class="c">${deviceConformity(e) || '-'}</td>
                ${TB_VIEC.map(
                  ({ ma }) =>
                    html`<td class="c">${row ? monthsText(row, ma) : '-'}</td>
                      <td class="c">${row ? cycleText(row, ma) : '-'}</td>`,
                )}
              </tr>`
            })}
          </tbody>
        </table>`,
      ),
    }),
  )
}

// ---- issuing

/** The database takes no larger document. */
const MAX_LENGTH = 1_000_000

/**
 * Freezes the register as a draft: 0 is the first issue and asks for a confirmation, a higher
 * number is a supplement and asks for a reason. Nothing is in force until `bnDuyet` has approved
 * it.
 */
async function bnChot(lan: number) {
  // What is frozen is the register of all, not this page's copy.
  if (!(await devices.load())) return showToast(`Không chốt được: ${devices.problem}`, 'error')
  // Held from here on: the question, the document id and the stored `nam` have to speak of the
  // same year, even if another one is selected while the dialog is open.
  const inYear = year
  // Taken before the dialog, so the count in the question is the count that gets stored.
  const device = copyOf(equipment)
  const count = device.length
  if (!count) return showToast('Danh mục thiết bị đang trống', 'warning')
  let lyDo = ''
  if (lan) {
    const reason = await askReason(`Bổ sung lần ${lan}`, {
      label: `Lý do bổ sung lần ${lan} (mua thêm máy, thanh lý, đổi chu kỳ…)`,
      optional: true,
    })
    // Null means that the dialog was left, which ends quietly; an empty reason gets a message,
    // since a supplement has to say why it exists.
    if (reason === null) return
    if (!reason) return showToast('Cần ghi lý do bổ sung', 'warning')
    lyDo = reason
  } else {
    const text = `Sao chép ${count} thiết bị trong danh mục hiện tại thành bản của năm ${inYear}?

Bản chốt giữ nguyên trạng thái hôm nay. Sửa danh mục sau này không đụng tới nó — muốn cập nhật thì tạo bản bổ sung.`
    if (!(await ask({ title: `Chốt danh mục & kế hoạch ${inYear}`, text, yes: 'Chốt' }))) return
  }
  const { id, name } = me
  try {
    // Thrown inside the `try`, so the reason reaches the person through the same message as a
    // failure of the database, and before anything is written.
    if (JSON.stringify(device).length > MAX_LENGTH)
      throw new Error(`danh mục ${count} thiết bị quá lớn cho một bản; rút gọn ghi chú của thiết bị rồi chốt lại.`)
    const version: Omit<EquipmentPlan, 'id'> = {
      nam: inYear,
      lan,
      trangThai: 'draft',
      ngayLap: today(),
      nguoiLap: id,
      nguoiLapTen: name,
      lyDo,
      thietBi: device,
      createdAt: thisMoment().toISOString(),
    }
    // The id is made of the year and the number, such as 2026-0 or 2026-1. Two people who freeze
    // the same number meet at the same document, and the second one finds it taken instead of
    // adding a twin.
    const place = doc(table, `${inYear}-${lan}`)
    await runTransaction(db, async (transaction) => {
      // The query also finds a version with this number that is stored under another id. Both
      // reads come before the `set`, as a Firestore transaction demands.
      const taken = (await transaction.get(place)).exists() || (await versionsOf(inYear)).some((one) => one.lan === lan)
      if (taken) throw new Error(`"${nameOf(version)}" năm ${inYear} vừa được lập trên máy khác.`)
      transaction.set(place, version)
    })
    showToast('Đã chốt bản nháp — chờ phê duyệt để ban hành', 'success')
  } catch (error) {
    showToast(`Không chốt được: ${reasonOf(error)}`, 'error')
  }
  // Also after a failure: a refusal can mean that someone else's version is there, and the reading
  // brings it into view.
  await bnNapBan()
}

/** What the version still lacks; '' when nothing. */
function lacking({ thietBi }: EquipmentPlan) {
  // One job with a cycle above 0 is enough for a device to count as planned.
  const noCycle = thietBi.filter((one) => !Object.values(controlPlanOf(one)).some(({ chuKy }) => chuKy > 0)).length
  const noBasis = thietBi.filter((one) => !deviceConformity(one)).length
  const all = thietBi.length
  // A count of 0 is falsy and drops out. With 2 of 10 devices lacking a cycle and none lacking a
  // conclusion, the text is "2/10 thiết bị chưa khai chu kỳ." alone.
  return [
    noCycle && `${noCycle}/${all} thiết bị chưa khai chu kỳ.`,
    noBasis && `${noBasis}/${all} thiết bị chưa đủ căn cứ kết luận.`,
  ]
    .filter(Boolean)
    .join(' ')
}

/**
 * Works on the version that was current at the click and keeps hold of it through the dialogs. If
 * the stored one has changed by then, `seenIn` stops the approval.
 */
async function bnDuyet() {
  const one = current()
  if (!one) return
  if (!me.may('quality.approve')) return showToast('⛔ Bạn không được phân công phê duyệt tài liệu', 'error')
  const missing = lacking(one)
  const incomplete = {
    title: 'Bản này còn dòng chưa đủ thông tin',
    text: `${missing} Vẫn phê duyệt và ban hành?

Bản đã ban hành là tài liệu có hiệu lực. Dòng để dấu gạch thì khi đánh giá không giải thích được.`,
    yes: 'Vẫn ban hành',
  }
  // Gaps do not forbid the issue, they only cost one more question; the confirmation below is
  // asked in either case.
  if (missing && !(await ask(incomplete))) return
  const text = `Ban hành danh mục & kế hoạch năm ${one.nam} lần ${one.lan}?

Bản đang hiệu lực của năm này (nếu có) sẽ chuyển sang hết hiệu lực — không xoá, vẫn xem và in lại được.`
  if (!(await ask({ title: 'Duyệt ban hành', text, yes: 'Ban hành' }))) return
  const { id, name } = me
  try {
    // All at once: the year is never without a version in force, nor has it two.
    await runTransaction(db, async (transaction) => {
      // The check of the draft and the reading of the others have to come before the first
      // `update`, because Firestore takes no reads after a write in a transaction.
      const place = await seenIn(transaction, one)
      const others = (await versionsOf(one.nam)).filter((other) => other.id !== one.id)
      // The query tells which versions exist; each is then read again through the transaction, so
      // its status is the one that the commit is held to. With 2026-0 in force and 2026-1
      // approved, the first becomes obsolete and the second active in one commit. Other drafts are
      // left as they are.
      for (const other of await Promise.all(others.map((version) => transaction.get(doc(table, version.id)))))
        if (other.data()?.trangThai === 'active') transaction.update(other.ref, { trangThai: 'obsolete' })
      const approval = { ngayDuyet: today(), nguoiDuyet: id, nguoiDuyetTen: name }
      transaction.update(place, { trangThai: 'active', ...approval })
    })
    showToast('Đã ban hành', 'success')
  } catch (error) {
    showToast(`Không duyệt được: ${reasonOf(error)}`, 'error')
  }
  await bnNapBan()
}

/**
 * Deletes the current version for good, unlike a supplement, which leaves the old one readable as
 * obsolete. The wording depends on whether it is in force, since a draft has no effect yet.
 */
async function bnXoa() {
  const one = current()
  if (!one) return
  const active = one.trangThai === 'active'
  const note = active
    ? `Bản này đang có hiệu lực. Xoá là làm đứt mạch ban hành — chỉ nên xoá khi lập nhầm hoặc chốt thử. Muốn thay nội dung thì dùng "Bổ sung lần ${one.lan + 1}", bản cũ chuyển hết hiệu lực chứ không mất. Không thể hoàn tác.`
    : 'Bản chưa phê duyệt nên xoá không ảnh hưởng gì. Không thể hoàn tác.'
  const question = {
    title: active ? '⚠ Xoá bản ĐÃ BAN HÀNH' : 'Xoá bản chưa phê duyệt',
    text: `Xoá danh mục & kế hoạch năm ${one.nam} — lần ban hành ${one.lan}?\n\n${note}`,
    yes: 'Xoá vĩnh viễn',
    no: 'Giữ lại',
    danger: true,
  }
  if (!(await ask(question))) return
  try {
    // `seenIn` is awaited before the delete is made, so a version that was approved or replaced
    // while the question stood open is not deleted.
    await runTransaction(db, async (transaction) => void transaction.delete(await seenIn(transaction, one)))
    showToast(`Đã xoá bản năm ${one.nam} lần ${one.lan}`, 'success')
    // Counted in the list as it was before the deletion, which is correct because the deleted
    // version was not obsolete. Deleting does not bring an older version back into force, hence
    // the hint when the year is left with obsolete ones.
    const left = versions!.filter(({ trangThai }) => trangThai === 'obsolete').length
    if (active && left)
      showToast(`Năm ${one.nam} còn ${left} bản hết hiệu lực — chốt lại nếu cần bản đang hiệu lực.`, 'warning')
  } catch (error) {
    showToast(`Không xoá được: ${reasonOf(error)}`, 'error')
  }
  await bnNapBan()
}
