// The laboratory's list of test methods, as the company has confirmed it. Administrators change it; sheets, certificates,
// reports and the records of assured results name each method by it.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import { showDay, today } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { assuredIndicator, indicatorLabel } from '#chatluong/assurance/core/assured'
import { labSetting, readSettings, writeSettings } from '#chatluong/frame/setting'
import { type MethodNames, methodOf, takeMethods, type TestMethod, testMethods } from '#chatluong/terms/core/methods'

/**
 * Keeps the confirmed names of the test methods and lets administrators edit and confirm them.
 * Stored names go both to the setting and to the shared method terms, from which the view reads
 * them back. What is typed waits in a module variable until confirming writes the complete list
 * with the day and the person.
 */
interface ConfirmedMethods {
  names: MethodNames
  /** A day, and who said so. */
  confirmedAt: string
  confirmedBy: string
}

const PATH = `${LAB_SETTINGS}/testMethods`
const list = labSetting<Partial<ConfirmedMethods>>('qualityTestMethods', () => ({}))
// Hands over the names that the setting already holds, so methodOf can use them before
// loadTestMethods has run.
takeMethods(list.value.names ?? {})

/**
 * Keeps the setting and the method terms in step; both loading and confirming go through here. A
 * record without names passes on an empty set.
 */
function take(stored: Partial<ConfirmedMethods>) {
  list.take(stored)
  takeMethods(stored.names ?? {})
}

export const loadTestMethods = () => readSettings(PATH, take)

/**
 * Holds only the names edited since the last confirmation, so they outlast a redraw.
 */
let typed: MethodNames = {}

async function confirm() {
  // Each method gets a name, edited or not. A field with only spaces trims to '', and || then
  // falls back to the name in use, so a blank is never confirmed.
  const names = Object.fromEntries(testMethods.map((key) => [key, typed[key]?.trim() || methodOf(key)]))
  const confirmed: ConfirmedMethods = { names, confirmedAt: today(), confirmedBy: me.name }
  take(await writeSettings(PATH, confirmed, 'Đã xác nhận danh mục phương pháp thử!'))
  // Reached only once the write has succeeded; after a failure the typed names are still there to
  // try again.
  typed = {}
  redraw()
}

/**
 * ?? and not || here, so a field that is being emptied stays empty while typing; the fallback
 * comes only at confirm.
 */
const nameCell = (key: TestMethod) =>
  me.isAdmin
    ? html`<input
        class="form-control form-control-sm"
        style="min-width:10rem"
        aria-label="Phương pháp ${indicatorLabel(key)}"
        .value=${unlessTyped(typed[key] ?? methodOf(key))}
        @input=${({ target }: Event) => (typed[key] = (target as HTMLInputElement).value)}
      />`
    : methodOf(key)

/**
 * A missing confirmedAt marks the list as unconfirmed, and a third column then shows the method
 * that the assurance records use, for comparison.
 */
export function methodsView() {
  const { confirmedAt, confirmedBy } = list.value
  return html`<details class="card card-body mb-2" id="testMethods">
    <summary>
      <b>Phương pháp thử</b>
      ${
        confirmedAt
          ? html`<span class="k-st ok">Đã xác nhận ${showDay(confirmedAt)} — ${confirmedBy}</span>`
          : html`<span class="k-st warn">Chưa xác nhận</span>`
      }
    </summary>
    <p class="mt-2 mb-2">
      Phiếu thử nghiệm, chứng chỉ và báo cáo ghi tên phương pháp theo danh mục này.
      ${confirmedAt ? nothing : 'Sau khi xác nhận, hồ sơ đảm bảo kết quả cũng ghi theo danh mục.'}
    </p>
    <div class="k-scroll">
      <table class="table k-table k-stack mb-0">
        <thead>
          <tr>
            <th>Chỉ tiêu</th>
            <th>Phương pháp</th>
            ${confirmedAt ? nothing : html`<th>Hồ sơ đảm bảo kết quả đang ghi</th>`}
          </tr>
        </thead>
        <tbody>
          ${testMethods.map(
            (key) =>
              html`<tr>
                <td>${indicatorLabel(key)}</td>
                <td>${nameCell(key)}</td>
                ${confirmedAt ? nothing : html`<td data-label="Hồ sơ đang ghi">${assuredIndicator(key)?.method}</td>`}
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
    ${
      me.isAdmin
        ? html`<div class="k-bar mt-2"><span class="k-push">${busyButton('✅ Xác nhận danh mục', confirm)}</span></div>`
        : nothing
    }
  </details>`
}

publish({ loadTestMethods })
