// The catalogue editor: customer groups, and team, seats and note of each vehicle.
import { html } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { openDialog, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { type CatalogAdditions, type CustomerGroup, FUEL_CATALOGS } from '#records/fuel'
import { db, doc, getDocFromServer, runTransaction, serverTimestamp } from '#utils/db'
import { byText, compareText } from '#utils/text'
import { page } from '#nhienlieu/page'
import { dsTheDayDu, khoaBS } from './cards'
import { customerOfTwo, mergedCatalogue, type Vehicles } from './changes'

/**
 * Both the read at opening and the transaction that saves go through this one document.
 */
const place = () => doc(db, FUEL_CATALOGS, 'boSung')

/** A group as its row is typed. */
interface Row {
  id: string
  ten: string
  kieuThe: string
  /**
   * The station's customer names in one text, parted by semicolons, because the row edits them in
   * a single input.
   */
  khop: string
  lamSau: boolean
}

/**
 * Fills the optional fields, so that every input of the row has a value: `khop: ['A', 'B']`
 * becomes `A; B`, and a missing list becomes an empty text.
 */
const rowOf = ({ id, ten, kieuThe = '', khop = [], lamSau = false }: CustomerGroup): Row => {
  return { id, ten, kieuThe, khop: khop.join('; '), lamSau }
}

/**
 * The way back from `rowOf`. Empty pieces between semicolons are dropped, so `A; ;B;` gives `['A',
 * 'B']` and an empty text gives an empty list.
 */
const groupIn = ({ id, ten, kieuThe, khop, lamSau }: Row): CustomerGroup => {
  const names = khop
    .split(';')
    .map((name) => name.trim())
    .filter(Boolean)
  return { id, ten: ten.trim(), kieuThe: kieuThe.trim(), khop: names, lamSau }
}

/**
 * Opens the form on a fresh copy of the catalogue. `before` stays as it was read until the dialog
 * is done: saving compares the form with it to tell what was changed here from what a colleague
 * has stored meanwhile.
 */
export async function moSuaDanhMuc() {
  // Asks the server and not the local cache, since an old copy would be a wrong base for merging.
  // A document that does not exist yet counts as an empty catalogue.
  const before = ((await getDocFromServer(place())).data() as CatalogAdditions | undefined) ?? {}
  // Has to come before `dsTheDayDu`, which takes groups and vehicle data from `page.boSung`.
  page.boSung = before
  // Typing changes a row object in place, while adding or removing a group puts a new array here.
  let rows = (before.nhom ?? []).map(rowOf)
  const cards = dsTheDayDu().sort(
    (a, b) => byText(({ nhomTen }: typeof a) => nhomTen)(a, b) || compareText(a.soNB, b.soNB),
  )
  // Cards of one vehicle share its entry.
  const vehicles: Vehicles = {}
  // A card without a plate has the key '' and gets no entry; the table shows a notice in its
  // place. A vehicle with nothing stored gets empty texts, which merging leaves out again. Stored
  // vehicles that no card names are not in the form and so stay untouched.
  for (const { bienSo, to, soCho, ghiChu } of cards)
    if (khoaBS(bienSo)) vehicles[khoaBS(bienSo)] = { to, soCho, ghiChu }

  // Returns false after a failure, when `page.boSung` is still what it was, and nothing after a
  // success.
  async function luuDanhMuc() {
    // A group whose name was emptied is left out here, and merging takes a group that was shown
    // but is missing from the form as removed. Clearing the name thus works like the ✕ button.
    const form = { nhom: rows.map(groupIn).filter(({ ten }) => ten), xe: vehicles }
    const nguoiSua = me.name
    // Refuses only a clash that is new. If `was` already had a customer in two groups, the check
    // passes, or that old clash would block every later save, even of a vehicle's note.
    const check = (groups: readonly CustomerGroup[], was: CatalogAdditions) => {
      const shared = customerOfTwo(groups)
      if (shared && !customerOfTwo(was.nhom)) throw new Error(`khách hàng “${shared}” đang ở hai nhóm.`)
    }
    try {
      check(form.nhom, before) // merging says already whose words are saved
      // Firestore may run this function again when the document changes meanwhile, so it reads and
      // merges afresh each time and touches nothing outside. The page takes the result only after
      // the commit.
      page.boSung = await runTransaction(db, async (transaction) => {
        const stored = ((await transaction.get(place())).data() as CatalogAdditions | undefined) ?? {}
        const next = { ...mergedCatalogue({ shown: before, mine: form, stored }), nguoiSua }
        // Two forms can each be in order and clash together: one person puts a customer in the
        // first group, another puts the same one in the second. Throwing here ends the transaction
        // before anything is written.
        check(next.nhom, stored)
        // Written without merge, so that vehicles and groups which merging took out disappear from
        // the document. The time is added only here, because `serverTimestamp()` is a placeholder
        // until the server fills it in, and `next` goes on to the page.
        transaction.set(place(), { ...next, capNhat: serverTimestamp() })
        return next
      })
    } catch (error) {
      await showAlert(`Không lưu được: ${reasonOf(error)}`)
      return false
    }
    redraw()
  }

  // An input tied to one property of `data`, which is a row or a vehicle entry. It writes each
  // keystroke straight into that object, so saving needs no collecting of values. Two cards of one
  // vehicle share the entry, and the redraw shows the text in both lines.
  const field = <Data extends object>(data: Data, name: keyof Data & string, label: string, placeholder: string) =>
    html`<input
      class="form-control form-control-sm"
      aria-label=${label}
      placeholder=${placeholder}
      .value=${(data[name] as string | undefined) ?? ''}
      @input=${({ target }: Event) => {
        data[name] = (target as HTMLInputElement).value as Data[typeof name]
        redraw()
      }}
    />`

  /** One group of the form, by its place. */
  const groupRow = (row: Row, at: number) =>
    html`<tr data-nhom=${row.id}>
      <td data-label="Tên nhóm">${field(row, 'ten', `Tên nhóm ${at + 1}`, 'Tên nhóm')}</td>
      <td class="k-whole" data-label="Kiểu thẻ">
        ${field(row, 'kieuThe', `Kiểu thẻ ${at + 1}`, 'Mỗi xe 1 thẻ / 1 thẻ dùng chung')}
      </td>
      <td class="k-whole" data-label="Khách hàng trên trạm (cách nhau bằng ;)">
        ${field(row, 'khop', `Khách hàng trên trạm ${at + 1}`, 'Tên khách hàng trên trạm')}
      </td>
      <td class="text-center" data-label="Làm sau">
        <input
          class="form-check-input"
          type="checkbox"
          aria-label="Nhóm ${at + 1} làm sau"
          .checked=${row.lamSau}
          @change=${({ target }: Event) => (row.lamSau = (target as HTMLInputElement).checked)}
        />
      </td>
      <td class="text-end">
        <button
          type="button"
          class="btn btn-link"
          title="Bỏ nhóm"
          aria-label="Bỏ nhóm ${row.ten}"
          @click=${() => {
            rows = rows.filter((one) => one !== row)
            dialog.changed = true
            redraw()
          }}
        >
          ✕
        </button>
      </td>
    </tr>`

  // The buttons in the rows use `dialog` although it is declared after `groupRow`: they read it on
  // a click, when `openDialog` has long returned.
  const dialog = openDialog({
    title: 'Danh mục nhóm khách hàng & xe',
    id: 'hopDM',
    size: 'xl',
    leaveOutside: true,
    // A function, so that each drawing takes the current `rows`. The rows are keyed by id, which
    // keeps each input with its group when another is removed; a new id joins the time and the
    // number of rows. The cards keep the order they had at opening, so no line jumps while
    // somebody types.
    body: () =>
      html`<h3 class="h6">Nhóm khách hàng</h3>
        <div class="k-scroll">
          <table class="table k-table k-edit k-stack k-fields">
            <thead>
              <tr>
                <th>Tên nhóm</th>
                <th>Kiểu thẻ</th>
                <th>Khách hàng trên trạm (cách nhau bằng ;)</th>
                <th>Làm sau</th>
                <th aria-label="Bỏ"></th>
              </tr>
            </thead>
            <tbody>
              ${repeat(rows, ({ id }) => id, groupRow)}
            </tbody>
          </table>
        </div>
        <button
          type="button"
          class="btn btn-outline-secondary mb-4"
          id="btThemNhom"
          @click=${() => {
            rows = [...rows, rowOf({ id: `nhom${Date.now()}${rows.length}`, ten: '' })]
            dialog.changed = true
            redraw()
          }}
        >
          + Thêm nhóm
        </button>
        <h3 class="h6">Xe</h3>
        <div class="k-scroll">
          <table class="table k-table k-edit k-stack k-fields">
            <thead>
              <tr>
                <th>Biển số</th>
                <th>Tổ</th>
                <th>Số chỗ</th>
                <th>Ghi chú</th>
              </tr>
            </thead>
            <tbody>
              ${cards.map(({ bienSo, taiXe, nhomTen, rfid }) => {
                const vehicle = vehicles[khoaBS(bienSo)]
                return html`<tr>
                  <td>
                    <b>${bienSo || '—'}</b>
                    <small class="d-block text-secondary">${[taiXe, nhomTen].filter(Boolean).join(' · ')}</small>
                  </td>
                  ${
                    vehicle
                      ? html`<td data-label="Tổ">${field(vehicle, 'to', `Tổ của ${bienSo}`, 'Tổ')}</td>
                          <td data-label="Số chỗ">${field(vehicle, 'soCho', `Số chỗ của ${bienSo}`, 'Số chỗ')}</td>
                          <td data-label="Ghi chú">${field(vehicle, 'ghiChu', `Ghi chú của ${bienSo}`, 'Ghi chú')}</td>`
                      : html`<td colspan="3" class="text-secondary">Thẻ ${rfid} chưa có biển số trên trạm bơm.</td>`
                  }
                </tr>`
              })}
            </tbody>
          </table>
        </div>`,
    save: { label: 'Lưu danh mục', id: 'btLuuDM', run: luuDanhMuc },
  })
}
