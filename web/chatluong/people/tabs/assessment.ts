// Once a year everybody is judged against what the position asks for; the head of the department signs.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type Assessment, type Judgement, ASSESSMENTS_FIELDS } from '#records/laboratory-people'
import { ASSESSED_SKILLS, assessmentLacks } from '#chatluong/people/core/competence'
import { laboratoryPeople } from '#chatluong/people/core/people'
import { presentPeople } from '#chatluong/frame/organisation'
import { personnelList } from '#chatluong/frame/page'
import {
  findPerson,
  assessedAs,
  assessments,
  myId,
  orTell,
  type Person,
  positionOf,
  writeAt,
} from '#chatluong/people/people-books'
import { offerPeople, QlclHR } from '#chatluong/people/people-module'
import { copyOf, type Stored } from '#chatluong/register-frame/register-book'
import { formDraft, type Field, registerFields } from '#chatluong/register-frame/register-form'
import { followBadge, followUp, oldCopy } from '#chatluong/register-frame/register-list'
import { nameOfPerson, employeeNumber } from '#records/personnel'
import { showDay, today, thisYear } from '#utils/dates'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'
import { me } from '#utils/me'
import { merge, isEqual } from '#utils/together/merge'

/** 0: this year, also on a page that stays open over New Year. */
let chosen = 0
/**
 * A year picked in the list stays chosen until another one is picked; before that, the current
 * year is worked out at each call.
 */
const yearShown = () => chosen || thisYear()
/**
 * One sheet per person and year: "abc" and 2025 give "abc_2025", whether the year comes as number
 * or text. The list, the form and the writes all find a sheet by this id.
 */
const idOf = (userId: string, of: number | string) => `${userId}_${of}`

function verdict({ noiDung }: Assessment) {
  // A skill is passed, failed or not judged yet, the last being null or undefined.
  const judged = ASSESSED_SKILLS.map(([key]) => noiDung?.[key]?.dat)
  // The strict comparison leaves unjudged skills out of both counts: true, true, false, null gives
  // "2 đạt · 1 không đạt". With no failures the second part isn't shown.
  const [passed, failed] = [true, false].map((one) => judged.filter((passed) => passed === one).length)
  return `${passed} đạt${failed ? ` · ${failed} không đạt` : ''}`
}

/**
 * Someone without a sheet can be opened only by a user who may write, as that begins a new
 * assessment. An existing sheet can be opened by everyone who sees the row, and only then are
 * there buttons to print and export.
 */
const row = (person: Person) => {
  const year = yearShown()
  const one = assessments.byId(idOf(person.id, year))
  const signed = one?.status === 'signed'
  return html`<tr>
    <td>
      <b>${nameOfPerson(person) || '(không còn trong danh sách)'}</b><br />
      <span class="small text-secondary">${employeeNumber(person)}</span>
      ${one && followBadge('danhgianam', one)}
    </td>
    <td>${positionOf(person.id) || '—'}</td>
    <td>
      ${one ? html`<span class=${signed ? 'k-st ok' : 'k-st warn'}>${signed ? 'Đã ký' : 'Nháp, chờ ký'}</span>` : html`<span class="k-st">Chưa đánh giá</span>`}
    </td>
    <td data-label=${one ? 'Ngày đánh giá' : nothing}>${one && showDay(one.ngayDanhGia)}</td>
    <td data-label=${one ? 'Kết quả' : nothing}>${one && verdict(one)}</td>
    <td>
      ${
        one || me.writes
          ? button(one ? 'Mở phiếu' : '⭐ Đánh giá', () => openAssessment(person.id, year), {
              look: 'btn btn-sm btn-outline-secondary',
            })
          : nothing
      }
      ${
        one
          ? html`${button('🖨 PL5', () => QlclHR.printPL5(person.id, year), {
              look: 'btn btn-sm btn-outline-secondary',
            })}
            ${busyButton('📥 Excel', () => QlclHR.exportPL5Excel(person.id, year), {
              look: 'btn btn-sm btn-outline-secondary',
              busy: 'Đang xuất…',
            })}`
          : nothing
      }
    </td>
  </tr>`
}

/** Who works here, and everybody who was assessed that year. */
function assessedPeople(ofYear: readonly Assessment[]) {
  const assessed = new Set(ofYear.map(({ userId }) => userId))
  // This set compares the person objects themselves, not their ids, so it relies on presentPeople
  // and laboratoryPeople giving the same objects.
  const present = new Set<Person>(presentPeople())
  const shown = laboratoryPeople(personnelList).filter((one) => present.has(one) || assessed.has(one.id))
  // Removing the ids already shown leaves those who were assessed but aren't in the laboratory
  // list. They are added at the end, as a bare id if findPerson doesn't know them, so an old sheet
  // stays reachable. It also keeps ids from appearing twice, which the keyed rows need.
  for (const { id } of shown) assessed.delete(id)
  return [...shown, ...[...assessed].map((id) => findPerson(id) ?? { id })]
}

export function view() {
  const now = thisYear()
  const year = yearShown()
  // This year and the last are offered even without sheets, and the year shown is included so that
  // the list can select it. In 2025, with sheets from 2023 and 2025, it reads 2025, 2024, 2023.
  // The plus turns a year stored as text into a number, so the set can drop duplicates.
  const years = [...new Set([now, now - 1, year, ...assessments.rows.map(({ nam }) => +nam)])].sort((a, b) => b - a)
  const ofYear = assessments.rows.filter(({ nam }) => +nam === year)
  // The badge of next steps counts sheets of all years, while the table below holds only the
  // chosen one.
  return html`<div class="k-bar align-items-center mb-2">
      <label for="hrAssessYear">Năm</label>
      <select
        class="form-select w-auto"
        id="hrAssessYear"
        @change=${({ target }: Event) => {
          chosen = +(target as HTMLSelectElement).value
          redraw()
        }}
      >
        ${choices(years.map(String), String(year))}
      </select>
    </div>
    ${oldCopy(assessments)} ${followUp('danhgianam', assessments.rows, 'phiếu đánh giá (mọi năm)')}
    <div class="card k-scroll">
      <table class="table table-hover k-table k-stack mb-0">
        <thead>
          <tr>
            <th>Nhân viên</th>
            <th>Chức danh</th>
            <th>Trạng thái</th>
            <th>Ngày đánh giá</th>
            <th>Kết quả</th>
            <th>Thao tác</th>
          </tr>
        </thead>
        <tbody>
          ${repeat(assessedPeople(ofYear), ({ id }) => id, row)}
        </tbody>
      </table>
    </div>`
}

// ---- the form

const texts: readonly Field[] = [
  { name: 'giaiThichKhongDat', label: 'Giải thích những vấn đề đánh giá không đạt', kind: 'area', width: 'full' },
  { name: 'ketLuan', label: 'Kết luận', kind: 'area', width: 'full' },
  { name: 'deXuat', label: 'Đề xuất', kind: 'area', width: 'full' },
]

type Content = Pick<Assessment, 'ngayDanhGia' | 'noiDung' | 'giaiThichKhongDat' | 'ketLuan' | 'deXuat'>
/**
 * Brings a stored sheet, or none, into one full shape: each skill has an entry, missing texts are
 * empty and the ends are trimmed. This lets before and now be compared and merged without false
 * differences from absent fields or blanks, and lets the form read any skill without checking.
 */
const contentOf = (stored: Partial<Assessment> | undefined): Content => ({
  ngayDanhGia: stored?.ngayDanhGia || today(),
  noiDung: Object.fromEntries(
    ASSESSED_SKILLS.map(([key]) => {
      // The default replaces only undefined, so a stored false stays a fail.
      const { dat = null, giaiThich = '' } = stored?.noiDung?.[key] ?? {}
      return [key, { dat, giaiThich: giaiThich.trim() }]
    }),
  ),
  giaiThichKhongDat: (stored?.giaiThichKhongDat ?? '').trim(),
  ketLuan: (stored?.ketLuan ?? '').trim(),
  deXuat: (stored?.deXuat ?? '').trim(),
})

/** Whoever opens the form again sees what is stored now. */
function outdated(message: string) {
  // The reload isn't waited for: the caller throws the error at once, which stops the write while
  // the fresh rows are still coming.
  void assessments.load()
  return new Error(message)
}

/**
 * Opens the sheet of one person for one year. What was stored at opening decides whether the form
 * is locked; the writes look at the stored sheet again, since somebody else may have changed or
 * signed it meanwhile.
 */
function openAssessment(userId: string, of: number | string) {
  // Callers pass the year as number or text; both have to end in the same id and a numeric nam.
  const nam = Math.trunc(+of)
  const id = idOf(userId, nam)
  const stored = assessments.byId(id)
  // Kept unchanged as what the user was shown. It is the base for merging a draft and the measure
  // for whether a signer saw the current content.
  const before = contentOf(stored)
  // The form writes into this copy. If it shared objects with before, the user's changes would
  // show up in both and the merge would find none.
  const content = copyOf(before)
  const signed = stored?.status === 'signed'
  const disabled = signed || !me.writes
  // Set by a new draft or a signature, and read when the dialog closes.
  let followed: Stored<Assessment> | undefined

  const saveDraft = orTell(async () => {
    const { entry, isNew } = await writeAt(assessments, id, (now): Partial<Assessment> => {
      // The form was unlocked when opened, so only this look at the stored sheet notices a
      // signature given since then.
      if (now?.status === 'signed') throw outdated('Phiếu vừa được ký, không sửa được nữa.')
      const by = myId()
      // An existing draft is merged from three sides: the content shown at opening, the form now
      // and the sheet as stored now. A new sheet takes the form as it is and records who created
      // it.
      return {
        userId,
        nam,
        ...(now
          ? merge({ shown: before, mine: contentOf(content), stored: contentOf(now) })
          : { ...contentOf(content), createdBy: by }),
        status: 'draft',
        updatedBy: by,
      }
    })
    // Saving an existing draft again doesn't lead to its next steps; only a newly created one
    // does.
    if (isNew) followed = entry
    showToast('Đã lưu nháp phiếu đánh giá', 'success')
  })

  // Returns false when the right is missing or the user backs out, which tells closing to leave
  // the dialog open.
  const sign = orTell(async () => {
    if (!me.may('laboratory.canApprove')) {
      showToast('Cần quyền Phê Duyệt (canApprove) để ký', 'error')
      return false
    }
    // What is missing is only listed in the question and doesn't prevent signing. An empty list
    // adds no text. The year is passed along because the content of the form doesn't hold it.
    const lacks = assessmentLacks({ ...content, nam }).join(', ')
    const text = `${lacks && `Còn thiếu: ${lacks}.\n`}Sau khi ký sẽ không sửa được trực tiếp.`
    if (!(await ask({ title: 'Ký phê duyệt phiếu đánh giá?', text, yes: 'Ký phê duyệt' }))) return false
    // Unlike saving a draft, signing doesn't merge: if the stored content differs from what was
    // shown at opening, it is refused, and the user is told to save a draft and open the sheet
    // again. The signer's own edits in the form are no obstacle, since before is compared and not
    // content.
    const approved = (now: Assessment | undefined): Partial<Assessment> => {
      if (now?.status === 'signed') throw outdated('Phiếu vừa được người khác ký.')
      // A signature stands under what the signer has seen.
      if (now && !isEqual(contentOf(now), before))
        throw outdated(
          'Phiếu vừa được người khác sửa. Bấm "Lưu nháp" để giữ những gì bạn vừa nhập. Mở lại phiếu rồi ký.',
        )
      // Name and position are written into the sheet as they are at signing, together with the
      // signer and the day.
      return {
        userId,
        nam,
        ...contentOf(content),
        status: 'signed',
        hoTen: nameOfPerson(findPerson(userId)),
        chucDanh: positionOf(userId),
        kyTPQLCL: { userId: myId(), ten: me.name, ngayKy: today() },
      }
    }
    const { entry } = await withProgress('Đang ký…', () => writeAt(assessments, id, approved))
    followed = entry
    showToast('Đã ký phê duyệt', 'success')
  })

  // Takes the signature back: the sheet becomes a draft again and the signature is set to null.
  // The form on screen was locked at opening, so it has to be opened again for editing.
  const unsign = orTell(async () => {
    if (!me.may('laboratory.canApprove')) {
      showToast('Không có quyền', 'error')
      return false
    }
    const title = 'Hủy ký để quay lại trạng thái nháp (cho phép sửa)?'
    if (!(await ask({ title, yes: 'Hủy ký', no: 'Giữ lại' }))) return false
    await writeAt(assessments, id, (now): Partial<Assessment> => {
      // Without this check, a sheet that has gone would be written anew with nothing but a status
      // and an empty signature.
      if (!now) throw outdated('Phiếu không còn nữa.')
      return { status: 'draft', kyTPQLCL: null }
    })
    showToast('Đã hủy ký — phiếu trở về nháp', 'warning')
  })
  // Wraps a task for a button: the dialog closes after it unless the result is exactly false, so a
  // task that returns nothing closes it too.
  const closing = (work: (dialog: Dialog) => Promise<unknown>, dialog: Dialog) => async () => {
    if ((await work(dialog)) !== false) dialog.close()
  }

  openDialog({
    id: 'assessmentModal',
    title: html`Đánh giá năng lực năm ${nam}`,
    size: 'lg',
    // Built again at each drawing, always from the same content object, so what was entered
    // survives a redraw.
    body: () => form({ userId, content, disabled, stored }),
    buttons: (dialog) => {
      if (!me.may('laboratory.canApprove')) return nothing
      // On one's own unsigned sheet the sign button gives way to a note asking for somebody else.
      // A signed sheet skips this, so its holder, with the right to approve, still gets the button
      // to take the signature back.
      if (!signed && findPerson(userId)?.id === myId())
        return html`<span class="text-secondary me-auto">Phiếu của chính bạn: nhờ người khác ký.</span>`
      return signed
        ? busyButton('Hủy ký', closing(unsign, dialog), { look: 'btn btn-outline-danger' })
        : busyButton('✍️ Ký phê duyệt', closing(sign, dialog), { look: 'btn btn-outline-primary', busy: 'Đang ký…' })
    },
    save: disabled ? undefined : { label: '💾 Lưu nháp', run: saveDraft },
    // The next steps open only after this dialog has gone, and not at all if nothing new was
    // created or signed.
    closed: () => {
      if (followed) void QlclBuoc.moLoai('danhgianam', followed)
    },
  })
}

interface Form {
  userId: string
  content: Content
  disabled: boolean
  stored: Assessment | undefined
}

function form({ userId, content, disabled, stored }: Form) {
  // The own may comes after the spread and replaces the one from formDraft, so the register fields
  // lock and unlock together with the judgements.
  const owner = { ...formDraft('hrAssess', content, undefined, ASSESSMENTS_FIELDS), may: () => !disabled }
  const { name, position } = assessedAs(stored ?? { userId })
  // A signature counts only while the sheet is signed. Otherwise the empty object leaves both
  // names undefined, and the missing day hides the green notice.
  const { ten, ngayKy } = (stored?.status === 'signed' && stored.kyTPQLCL) || {}
  return html`${
      ngayKy
        ? html`<div class="alert alert-success py-2"><b>✓ Ký bởi: ${ten}</b> — Ngày: ${showDay(ngayKy)}</div>`
        : nothing
    }
    <div class="row g-3 align-items-end mb-3">
      <dl class="k-facts col-md-8">
        <dt>Họ và tên</dt>
        <dd>${name}</dd>
        <dt>Chức danh</dt>
        <dd>${position || '—'}</dd>
      </dl>
      <div class="col-md-4">
        ${registerFields(owner, [{ name: 'ngayDanhGia', label: 'Ngày đánh giá', kind: 'date', width: 'full' }])}
      </div>
    </div>
    <h3 class="h6">Nội dung kiểm tra/giám sát</h3>
    <ol class="list-unstyled mb-3">
      ${ASSESSED_SKILLS.map(([key, label], at) => item(content.noiDung[key]!, key, `${at + 1}. ${label}`, disabled))}
    </ol>
    ${registerFields(owner, texts)}`
}

/** Rows of the explanation, so that it can be read whole. */
const rowsFor = (text: string) =>
  Math.min(
    6,
    text.split('\n').reduce((rows, line) => rows + Math.max(1, Math.ceil(line.length / 28)), 0),
  )

/**
 * Edits go straight into the judgement object inside content. A radio button redraws; typing
 * doesn't, and sets the height of the field itself. rowsFor counts 28 characters to a row: a line
 * of 60 takes 3, an empty text 1, and the total stops at 6. An unjudged skill has null and leaves
 * both choices open.
 */
const item = (judgement: Judgement, key: string, label: string, disabled: boolean) =>
  html`<li class="row g-2 mt-0 pb-2 align-items-center border-top">
    <span class="col-md-5">${label}</span>
    <span class="col-md-3 text-nowrap">
      ${([true, false] as const).map(
        (passed) =>
          html`<label class="form-check form-check-inline m-0 me-3">
            <input
              class="form-check-input opacity-100"
              type="radio"
              name=${key}
              ?disabled=${disabled}
              .checked=${judgement.dat === passed}
              @change=${() => {
                judgement.dat = passed
                redraw()
              }}
            />
            <span class="form-check-label opacity-100">${passed ? 'Đạt' : 'Không đạt'}</span>
          </label>`,
      )}
    </span>
    <span class="col-md-4">
      <textarea
        class="form-control"
        rows=${rowsFor(judgement.giaiThich)}
        placeholder=${disabled ? '' : 'Giải thích'}
        aria-label="Giải thích: ${label}"
        ?disabled=${disabled}
        .defaultValue=${judgement.giaiThich}
        @input=${({ target }: Event) => {
          const field = target as HTMLTextAreaElement
          judgement.giaiThich = field.value
          field.rows = rowsFor(field.value)
        }}
      ></textarea>
    </span>
  </li>`

// Puts the function on the shared people object, so that other modules can open a sheet through it
// without importing this one.
offerPeople({ openAssessment })
/**
 * Adds the same name to the type of that object; the two have to change together.
 */
declare module '#chatluong/people/people-module' {
  interface People {
    openAssessment: typeof openAssessment
  }
}
