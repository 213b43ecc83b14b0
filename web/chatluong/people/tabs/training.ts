// Trainings: planned first, then held, and at last judged by how much they helped.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { nameOfPerson } from '#records/personnel'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { empty } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { passesDeclaration } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { unroll } from '#components/tables/unroll'
import { type Training, TRAININGS_FIELDS } from '#records/laboratory-people'
import { findPerson, codedPeople, mayKeepPeople, myId, orTell, trainings } from '#chatluong/people/people-books'
import { offerPeople } from '#chatluong/people/people-module'
import { copyOf, type Stored, trimmed } from '#chatluong/register-frame/register-book'
import { formDraft, type Field, registerFields } from '#chatluong/register-frame/register-form'
import { followBadge, followUp, kindLabel, oldCopy } from '#chatluong/register-frame/register-list'
import { showDay } from '#utils/dates'
import { changedFields } from '#utils/together/merged-members'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'

/**
 * One for the module, so that it outlives a single drawing of `view`.
 */
const more = unroll()

/**
 * Serves the filter, the form and the badge. The value 'completed' is also compared literally in
 * `row` and `openTraining`, so a new spelling must be carried there too.
 */
const types = [
  ['planned', 'Kế hoạch'],
  ['completed', 'Hoàn thành'],
] as const
const forms = [
  ['internal', 'Nội bộ'],
  ['external', 'Bên ngoài'],
  ['online', 'Trực tuyến'],
] as const
/**
 * Turns a pair into what select fields take: ['planned', 'Kế hoạch'] becomes an object with that
 * value and label.
 */
const options = (kinds: readonly (readonly [string, string])[]) => kinds.map(([value, label]) => ({ value, label }))

/**
 * Lives outside `view`, so a choice survives redraws. '' means no restriction.
 */
const filter = { person: '', type: '' }
/**
 * `choose('person')` gives the handler for that one select. It only writes into `filter`; the next
 * drawing of `view` applies it.
 */
const choose = (name: keyof typeof filter) => (value: string) => {
  filter[name] = value
}

/**
 * Empty days are dropped before joining, so a training with one day shows that day without an
 * arrow. A person no longer found gets a substitute text, which keeps the button that opens the
 * record readable.
 */
const row = (one: Stored<Training>) => {
  const { userId, type, tuNgay, denNgay, noiDung, coSoDaoTao, ketQua, danhGiaHieuQua } = one
  return html`<tr>
    <td>
      <button type="button" class="btn btn-link px-0 py-md-0 text-start" @click=${() => openTraining(one.id)}>
        ${nameOfPerson(findPerson(userId)) || '(không còn trong danh sách)'}
      </button>
      ${followBadge('daotao', one)}
    </td>
    <td class="k-wrap">${noiDung}</td>
    <td data-label="Thời gian">${[tuNgay, denNgay].filter(Boolean).map(showDay).join(' → ')}</td>
    <td data-label=${coSoDaoTao ? 'Cơ sở đào tạo' : nothing}>${coSoDaoTao}</td>
    <td><span class=${type === 'completed' ? 'k-st ok' : 'k-st info'}>${kindLabel(types, type)}</span></td>
    <td data-label=${ketQua ? 'Kết quả' : nothing}>${ketQua}</td>
    <td data-label=${danhGiaHieuQua?.ketLuan ? 'Đánh giá hiệu quả' : nothing}>${danhGiaHieuQua?.ketLuan}</td>
    <td>
      ${
        me.may('laboratory.canManageHR')
          ? button('Xóa', () => deleteTraining(one.id), { look: 'btn btn-link text-danger px-0 py-md-0' })
          : nothing
      }
    </td>
  </tr>`
}

export function view() {
  // Both conditions must hold, and '' lets everything through. `filter` has made a new array, so
  // sorting it leaves the book's order alone. Start days are compared as text in descending order;
  // a missing one counts as '' and goes last.
  const shown = trainings.rows
    .filter(
      ({ userId, type }) => (!filter.person || userId === filter.person) && (!filter.type || type === filter.type),
    )
    .sort((a, b) => (b.tuNgay || '').localeCompare(a.tuNgay || ''))
  // The follow-up line gets all trainings, not just the filtered ones. The empty message likewise
  // looks at the whole book, to tell "none match the filter" from "none recorded yet".
  return html`<div class="k-bar align-items-center mb-2">
      ${filterSelect('', 'Nhân viên', choices(codedPeople(), filter.person, 'Tất cả nhân viên'), choose('person'))}
      ${filterSelect('', 'Trạng thái', choices(options(types), filter.type, 'Kế hoạch và hoàn thành'), choose('type'))}
      ${mayKeepPeople() ? button('+ Hồ sơ đào tạo', () => openTraining(), { look: 'btn btn-primary k-push' }) : nothing}
    </div>
    ${oldCopy(trainings)} ${followUp('daotao', trainings.rows, 'khóa đào tạo')}
    ${
      shown.length
        ? html`<div class="card k-scroll">
            <table class="table table-hover k-table k-stack mb-0">
              <thead>
                <tr>
                  <th>Nhân viên</th>
                  <th>Nội dung</th>
                  <th>Thời gian</th>
                  <th>Cơ sở đào tạo</th>
                  <th>Trạng thái</th>
                  <th>Kết quả</th>
                  <th>Đánh giá hiệu quả</th>
                  <th></th>
                </tr>
              </thead>
              <tbody>
                ${more(shown, 8, row, 'khóa')}
              </tbody>
            </table>
          </div>`
        : html`<div class="card">
            ${empty(trainings.rows.length ? 'Không có khóa nào theo bộ lọc này.' : 'Chưa có hồ sơ đào tạo nào.')}
          </div>`
    }`
}

/**
 * The person isn't among these: that field needs `codedPeople()`, which the dialog asks for at
 * each drawing, while this list is built once.
 */
const fields: readonly Field[] = [
  { name: 'type', label: 'Trạng thái', options: options(types) },
  { name: 'hinhThuc', label: 'Hình thức', options: options(forms) },
  { name: 'tuNgay', label: 'Từ ngày', kind: 'date' },
  { name: 'denNgay', label: 'Đến ngày', kind: 'date' },
  { name: 'coSoDaoTao', label: 'Cơ sở đào tạo' },
  { name: 'ketQua', label: 'Kết quả' },
  { name: 'noiDung', label: 'Nội dung đào tạo', kind: 'area', width: 'full' },
]
/**
 * These names belong to `effect` in `openTraining`, not to the training itself, and so they have a
 * form of their own.
 */
const judgement: readonly Field[] = [
  { name: 'nguoiDanhGia', label: 'Người đánh giá' },
  { name: 'ngay', label: 'Ngày đánh giá', kind: 'date' },
  { name: 'ketLuan', label: 'Kết luận', suggest: ['Đạt', 'Không đạt'] },
  { name: 'ghiChu', label: 'Ghi chú', width: 'full' },
]

/** A new one may begin with what is known of it. */
function openTraining(id?: string, known: Partial<Training> = {}) {
  // No id means a new training. An id without a record means that it can't be found, and the
  // dialog doesn't open.
  const stored = trainings.byId(id)
  if (id && !stored) return showToast('Không tìm thấy hồ sơ đào tạo', 'error')
  // Later spreads win: the defaults, then what is known, then the stored record. A new training
  // opened with type 'completed' starts as completed, while for a stored one the stored type
  // stands. The copy keeps typing out of the book's row.
  const training: Training = {
    userId: '',
    type: 'planned',
    tuNgay: '',
    denNgay: '',
    coSoDaoTao: '',
    noiDung: '',
    hinhThuc: 'internal',
    ketQua: '',
    danhGiaHieuQua: null,
    ...known,
    ...copyOf({ ...stored }),
  }
  // `danhGiaHieuQua` may be null, and the form needs an object with all four texts; spreading null
  // adds nothing. Being an object of its own, it joins the training again only when saved.
  const effect = { nguoiDanhGia: '', ngay: '', ketLuan: '', ghiChu: '', ...training.danhGiaHieuQua }
  /** What the form has filled itself is no change. */
  const before =
    stored && copyOf<Training>({ ...training, danhGiaHieuQua: training.type === 'completed' ? effect : null })
  // `may` is passed as the function and not as its answer, so the right can be asked for again
  // later.
  const owner = <Row extends object>(pane: string, row: Row) => ({
    ...formDraft(pane, row, undefined, TRAININGS_FIELDS),
    may: mayKeepPeople,
  })
  // Two drafts over two objects. The pane name 'hrTraining' also begins the element ids that the
  // check before saving is given, so both must change together.
  const main = owner('hrTraining', training)
  const judged = owner('hrEffect', effect)
  // Set only when a new training is stored as completed; cancelling, editing or storing a plan
  // leaves it undefined.
  let fresh: Stored<Training> | undefined
  openDialog({
    id: 'trainingModal',
    title: stored ? 'Hồ sơ đào tạo' : 'Hồ sơ đào tạo mới',
    size: 'lg',
    // Reads `training.type` at each drawing, so the judgement fields appear once the training is
    // set to completed and make way for the hint when it goes back to planned.
    body: () =>
      html`${registerFields(main, [
          {
            name: 'userId',
            label: 'Nhân viên',
            required: true,
            options: [{ value: '', label: '-- Chọn --' }, ...codedPeople()],
            width: 'full',
          },
          ...fields,
        ])}
        <h3 class="h6 mt-4">Đánh giá hiệu quả đào tạo</h3>
        ${
          training.type === 'completed'
            ? registerFields(judged, judgement)
            : html`<p class="text-secondary mb-0">Ghi được khi khóa đào tạo đã hoàn thành.</p>`
        }`,
    save: mayKeepPeople()
      ? {
          label: '💾 Lưu',
          run: orTell(async (dialog: Dialog) => {
            // Asked again at the moment of saving, as the dialog may have been open for a while.
            // False is returned before anything is stored.
            if (!mayKeepPeople()) {
              showToast('Cần quyền Quản Lý NS hoặc Nhập Liệu', 'error')
              return false
            }
            if (!training.userId) {
              showToast('Chọn nhân viên', 'warning')
              return false
            }
            // For a stored training only what differs from `before` is put to the check, for a new
            // one everything.
            const typed = before ? changedFields(training, before) : training
            // The function makes element ids from field names: 'noiDung' becomes
            // 'hrTraining-noiDung'.
            if (!(await passesDeclaration(dialog, TRAININGS_FIELDS, typed, (field) => `hrTraining-${field}`, training)))
              return false
            const by = myId()
            // The judgement comes after the spread and so replaces the one in `training`. For a
            // plan it is stored as null, even if something was typed while the type stood on
            // completed. `!stored && …` spreads false for an existing record, which adds nothing,
            // so `createdBy` is written only once.
            const { entry, sent } = await trainings.save(
              {
                ...trimmed(training),
                danhGiaHieuQua: training.type === 'completed' ? trimmed(effect) : null,
                ...(!stored && { createdBy: by }),
                updatedBy: by,
              },
              before,
            )
            // Takes the entry that the save returned, not the form's object, because the next
            // steps need the record as stored.
            if (!stored && entry.type === 'completed') fresh = entry
            // A save that has not been sent is still a success: the toast then says that it is
            // kept on this device and when it will go.
            showToast(
              sent ? 'Đã lưu hồ sơ đào tạo' : `Đã lưu hồ sơ đào tạo — trên máy này, sẽ gửi ${whenSent()}`,
              'success',
            )
          }),
        }
      : undefined,
    // The next steps open only from here, so that they don't lie over the form that is still open.
    closed: () => {
      if (fresh) void QlclBuoc.moLoai('daotao', fresh)
    },
  })
}

async function deleteTraining(id: string) {
  if (!me.may('laboratory.canManageHR')) return showToast('Cần quyền Quản Lý NS', 'error')
  // A record that is gone by now gives '' and the question is still asked, only without the
  // content.
  const { noiDung = '' } = trainings.byId(id) ?? {}
  // Nothing is removed until the question is answered with yes; any falsy answer ends here.
  if (!(await ask({ title: 'Xóa hồ sơ đào tạo này?', text: noiDung, yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
  try {
    await trainings.remove(id)
    showToast('Đã xóa', 'info')
  } catch (error) {
    // Reached when `remove` rejects; the toast about the deletion is then skipped.
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

/**
 * One object serves both the offer at run time and the types below, so an operation added here
 * reaches both.
 */
const operations = { openTraining, deleteTraining }
offerPeople(operations)
/**
 * Named because an interface can extend a type's name but not a `typeof` expression.
 */
type Operations = typeof operations
declare module '#chatluong/people/people-module' {
  interface People extends Operations {}
}
