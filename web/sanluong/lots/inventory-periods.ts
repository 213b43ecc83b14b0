// The periods for which an inventory was written; one of a wrong day hides all lots, and is taken away here.
import { html } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask, openDialog, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw, skeleton } from '#components/screens'
import { LOT_CONDITIONS, type LotCondition } from '#records/lot-conditions'
import { slAudit } from '#sanluong/audit'
import { SanluongCondition } from '#sanluong/conditions/conditions'
import { guardEdit } from '#sanluong/rights'
import { inBatches } from '#utils/documents/batches'
import { showDay, today } from '#utils/dates'
import { collection, db, doc, getDocsFromServer, query, where } from '#utils/db'
import { changed } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { showToast } from '#components/toast'
import { readMany } from '#utils/lists/whole-collection'

interface Period {
  asOf: string
  lots: number
  /** Who wrote last, and how many were counted in the dossiers by hand. */
  by: string
  byHand: number
}

async function readPeriods(): Promise<Period[]> {
  const periods = new Map<string, Period & { at: string }>()
  for (const { data } of await readMany<LotCondition>(collection(db, LOT_CONDITIONS))) {
    const { asOf, nguon, updatedByName = '', updatedAt = '' } = data
    const period = periods.get(asOf) ?? { asOf, lots: 0, by: '', byHand: 0, at: '' }
    period.lots += 1
    if (nguon !== 'kkvc') period.byHand += 1
    if (updatedAt > period.at) Object.assign(period, { by: updatedByName, at: updatedAt })
    periods.set(asOf, period)
  }
  return [...periods.values()].sort((one, other) => (one.asOf < other.asOf ? 1 : -1))
}

/** Answers how many records went. */
export async function removePeriod(asOf: string) {
  const { docs } = await getDocsFromServer(query(collection(db, LOT_CONDITIONS), where('asOf', '==', asOf)))
  await inBatches(db, docs, (batch, { id }) => batch.delete(doc(db, LOT_CONDITIONS, id)))
  SanluongCondition.clearCache()
  changed('lotRecords')
  await slAudit('kiemke_xoa_ky', { asOf, count: docs.length })
  return docs.length
}

export async function openPeriods() {
  if (!guardEdit()) return
  let periods: Period[] | undefined
  const dialog = openDialog({
    id: 'loKyOv',
    title: '🗓 Các kỳ kiểm kê đã ghi',
    size: 'lg',
    body: () => (periods ? list(periods) : skeleton('Đang đọc các kỳ…')),
  })
  const read = async () => {
    periods = await readPeriods()
    redraw()
  }
  const remove = async ({ asOf, lots, byHand }: Period) => {
    const hand = byHand ? ` Trong đó ${byHand} bản nhập tay ở hồ sơ lô.` : ''
    const text = `${showNumber(lots)} bản kiểm kê của kỳ này sẽ mất, không khôi phục được.${hand} Danh mục lô giữ nguyên.`
    if (!(await ask({ title: `Xóa kỳ ${showDay(asOf)}?`, text, yes: 'Xóa kỳ này', no: 'Giữ lại', danger: true })))
      return
    showToast(`Đã xóa kỳ ${showDay(asOf)}: ${showNumber(await removePeriod(asOf))} bản kiểm kê.`, 'success')
    await read()
  }
  const row = (period: Period) =>
    html`<tr>
      <td class="k-lead">
        ${showDay(period.asOf) || period.asOf || '(không ngày)'}
        ${period.asOf > today() ? html`<span class="k-st bad">sau hôm nay</span>` : ''}
      </td>
      <td class="k-num" data-label="Số lô">${showNumber(period.lots)}</td>
      <td data-label="Người ghi cuối">${period.by}</td>
      <td class="text-end">
        ${busyButton('Xóa kỳ', () => remove(period), { look: 'btn btn-link text-danger', busy: 'Đang xóa…' })}
      </td>
    </tr>`
  const list = (all: readonly Period[]) =>
    all.length
      ? html`<div class="k-scroll">
          <table class="table k-table k-stack k-led">
            <thead>
              <tr>
                <th>Ngày chốt</th>
                <th class="k-num">Số lô</th>
                <th>Người ghi cuối</th>
                <th></th>
              </tr>
            </thead>
            <tbody>
              ${all.map(row)}
            </tbody>
          </table>
        </div>`
      : html`<p class="mb-0">Chưa có kỳ kiểm kê nào.</p>`
  try {
    await read()
  } catch (error) {
    dialog.close()
    await showAlert(`Không đọc được các kỳ kiểm kê: ${reasonOf(error)}`)
  }
}
