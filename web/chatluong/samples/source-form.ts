// The editor of the material sources, for who may change them.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { ask, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { type SourceRow, sourcesOf } from '#chatluong/terms/core/source-ids'
import { samples } from './samples'
import { loadTollPartners, tollPartners, loadMaterialSources, materialSources, storeSources } from './sources'
import { updateReducedSources } from '#chatluong/sampling/sampling-repair'
import { rebuildReceiveBook } from './sample-receive'

export async function openSourceForm() {
  await Promise.all([loadMaterialSources(), loadTollPartners()])
  // Keeps the sources as they were loaded, to be handed to `storeSources` together with the edited
  // ones.
  const before = [...materialSources]
  // The form works on copies. Typing changes these rows only, so closing the dialog without saving
  // leaves `materialSources` untouched.
  const rows: SourceRow[] = before.map((source) => ({ ...source }))

  // Writes each keystroke straight into the row and asks for no redraw; the field already shows
  // what was typed.
  const text = (row: SourceRow, field: 'name' | 'suffix', label: string) =>
    html`<input
      class="form-control form-control-sm"
      aria-label=${label}
      .value=${row[field] ?? ''}
      @input=${({ target }: Event) => (row[field] = (target as HTMLInputElement).value)}
    />`
  const remove = async (row: SourceRow) => {
    // Hidden samples count too, as `samples` holds them. A row added in this form has no id yet,
    // so its count is 0 and it goes without a question.
    const used = samples.filter(({ materialSource }) => row.id && materialSource === row.id).length
    const sure =
      !used ||
      (await ask({
        title: `Xóa nguồn "${row.name}"?`,
        text: `${used} mẫu trong sổ thuộc nguồn này; chúng sẽ chỉ còn mã nguồn.`,
        yes: 'Xóa nguồn',
        no: 'Giữ lại',
        danger: true,
      }))
    if (!sure) return
    // Finds the row by identity, not by name: two new rows may both be empty. The position is
    // looked up only after the answer, because the list may have changed while the question was
    // open.
    rows.splice(rows.indexOf(row), 1)
    // A removed row passes through no input field, so the dialog is told by hand that there is
    // something to save. `dialog` is assigned further down, which works because this runs only on
    // a press.
    dialog.changed = true
    redraw()
  }
  // A partner id that the loaded list does not know gets an option of its own. Without it the
  // select would show another choice than the one the row holds.
  const partner = (row: SourceRow) =>
    html`<select
      class="form-select form-select-sm msrc-partner"
      aria-label="Đối tác gia công"
      @change=${({ target }: Event) => (row.partnerId = (target as HTMLSelectElement).value)}
    >
      ${choices(
        tollPartners.map(({ id, name }) => ({ value: id, label: name })),
        row.partnerId ?? '',
        '— (Công ty / Thu mua) —',
      )}
      ${
        row.partnerId && !tollPartners.some(({ id }) => id === row.partnerId)
          ? html`<option value=${row.partnerId} selected>${row.partnerId}</option>`
          : nothing
      }
    </select>`

  const dialog = openDialog({
    id: 'materialSourceModal',
    title: 'Nguồn nguyên liệu',
    size: 'lg',
    // The row object itself is the key of `repeat`, so after a removal each remaining line keeps
    // its own inputs instead of taking over those of its neighbour. `live` compares the checkbox
    // with its real state on the page, not with the value drawn last.
    body: () =>
      html`<div class="k-scroll">
          <table class="table k-table k-edit k-stack k-fields">
            <thead>
              <tr>
                <th>Tên nguồn</th>
                <th>Hậu tố số lô</th>
                <th>Đối tác gia công</th>
                <th>Giảm mẫu ngay</th>
                <th></th>
              </tr>
            </thead>
            <tbody id="materialSourceBody">
              ${repeat(
                rows,
                (row) => row,
                (row) =>
                  html`<tr>
                    <td data-label="Tên nguồn">${text(row, 'name', 'Tên nguồn')}</td>
                    <td data-label="Hậu tố">${text(row, 'suffix', 'Hậu tố số lô')}</td>
                    <td class="k-two" data-label="Đối tác gia công">${partner(row)}</td>
                    <td class="text-center k-two" data-label="Giảm mẫu ngay">
                      <input
                        type="checkbox"
                        class="form-check-input msrc-straight"
                        aria-label="Giảm mẫu ngay từ lô đầu"
                        .checked=${live(!!row.straightReduced)}
                        @change=${({ target }: Event) => (row.straightReduced = (target as HTMLInputElement).checked)}
                      />
                    </td>
                    <td class="text-end">
                      <button
                        type="button"
                        class="btn btn-link text-danger"
                        title="Xóa dòng"
                        aria-label="Xóa nguồn ${row.name}"
                        @click=${() => remove(row)}
                      >
                        ×
                      </button>
                    </td>
                  </tr>`,
              )}
            </tbody>
          </table>
        </div>
        <button
          type="button"
          class="btn btn-outline-secondary mt-2"
          @click=${() => {
            rows.push({ name: '', suffix: '', partnerId: '', straightReduced: false })
            dialog.changed = true
            redraw()
          }}
        >
          ➕ Thêm nguồn
        </button>
        <p class="form-text mb-0">
          Số lô được ghi kèm hậu tố của nguồn. "Giảm mẫu ngay": lô của nguồn này lấy số mẫu giảm từ lô đầu tiên.
        </p>`,
    save: {
      label: '💾 Lưu nguồn',
      async run() {
        // `sourcesOf` turns the rows into what is stored. If nothing comes out, the error stops
        // the run before `storeSources`, so the stored list is never replaced by an empty one.
        const sources = sourcesOf(rows)
        if (!sources.length) throw new Error('Cần ít nhất 1 nguồn nguyên liệu.')
        await storeSources(sources, before)
        // Starts only after the sources are stored, and the dialog does not wait for it. It
        // catches its own errors, so the promise can be left alone.
        void recompute()
      },
    },
  })
}

/** Lots whose source begins with reduced inspection now need fewer samples. */
async function recompute() {
  // The receive book is rebuilt only when `updateReducedSources` reports a change. A failure gets
  // just a warning in the console, since the sources themselves are already saved by then.
  try {
    if (!(await updateReducedSources())) return
    rebuildReceiveBook()
  } catch (error) {
    console.warn('Recompute straight-reduced combos:', (error as Error).message)
  }
}
