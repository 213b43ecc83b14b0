// Processing: from the tanks of the day through batches and line records to the dryers.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/date-field'
import { busyButton } from '#components/dialog'
import { redraw } from '#components/screens'
import { filterSearch } from '#components/search-field'
import { filterSelect } from '#components/select-field'
import { updateBanner } from '#components/update-banner'
import { view as tankBoard } from '#eudr/blending/blending-tab'
import type { ProductionBatch } from '#records/production-batches'
import type { TankView } from '#sanxuat/batches/batch-processor'
import { SxPerm } from '#sanxuat/perm'
import { showCoagAccumulation } from '#sanxuat/batches/accumulation'
import { getTCCSSummary } from './stage-parameters'
import { batches, isRead, lists, mes, mesTankData, workspace, workspacesHere } from './processing-state'
import { chooseTreatmentPane, panes } from './processing-panes'
import {
  efficiency,
  exportBatches,
  filteredBatches,
  FIRST_BATCHES,
  olderComing,
  olderMissing,
  stageText,
  statusText,
} from '#sanxuat/batches/batch-list'
import { tankSourceInfo } from '#sanxuat/batches/material-sources'
import { followToday, onMESDateChange } from './day-in-view'
import * as forms from './forms'
import { TabMES } from './processing'
import { loadTanks, openHoBatch, selectTank } from './tanks-in-view'
import { onMESProductChange, selectWorkspace } from './workspaces'
import '#sanxuat/shifts/shift-panel'
import './stage-dashboard'
import { deleteBatch } from './record-removal'
import { tankStatus } from './tank-cards'
import { showDay } from '#utils/dates'
import { later, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'

let more = FIRST_BATCHES

publish({ ...forms })
// Only administrators call these, in the browser's console.
publish(
  later(
    () => import('./console-tools'),
    '_diagHoBanh',
    '_diagCarry',
    '_diagSayStore',
    '_diagHoNsx',
    '_diagCanmu',
    '_diagCan',
    '_recoverMovedPhieu',
    '_fixMeNgaySanXuat',
  ),
)

export function open() {
  showCoagAccumulation()
  return TabMES.init()
}

function head() {
  const here = workspace()
  const chosen = here?.products.find(({ code }) => code === mes.product)
  return html`<div class="k-bar mb-2">
    <div
      class="btn-group"
      id="workspaceTabs"
      role="group"
      aria-label="Dây chuyền"
      ?hidden=${workspacesHere().length < 2}
    >
      ${workspacesHere().map(
        ({ id, icon, name }) =>
          html`<button
            type="button"
            class=${id === mes.workspace ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
            aria-pressed=${id === mes.workspace}
            @click=${() => selectWorkspace(id)}
          >
            ${icon} ${name}
          </button>`,
      )}
    </div>
    ${dateField({ id: 'mesDate', label: 'Ngày chế biến', value: mes.date, change: (day) => void onMESDateChange(day) })}
    <select class="form-select w-auto" id="mesProductSelect" aria-label="Sản phẩm" @change=${onMESProductChange}>
      ${choices(
        (here?.products ?? []).map(({ code, name }) => ({ value: code, label: name })),
        mes.product,
        '-- Tất cả --',
      )}
    </select>
    <span class="badge text-bg-secondary" id="mesProductTccs" ?hidden=${!chosen?.tccs}
      >${chosen?.tccs ? `TCCS ${chosen.tccs}` : ''}</span
    >
  </div>`
}

const subTab = (pane: typeof panes.treatment, label: string) =>
  html`<button
    type="button"
    class=${panes.treatment === pane ? 'nav-link active' : 'nav-link'}
    data-pane=${pane}
    @click=${() => chooseTreatmentPane(pane)}
  >
    ${label}
  </button>`

function tankCard(tank: TankView) {
  const [text, look] = tankStatus[tank.status] ?? [tank.status, 'k-st']
  const source = tankSourceInfo(tank)
  const chosen = mes.tankId ? mes.tankId === tank.id : mes.tankNo === tank.tankNo
  return html`<button
    type="button"
    class=${chosen ? 'k-kpi text-start border-primary border-2' : 'k-kpi text-start'}
    data-tank=${tank.id}
    data-tank-no=${tank.tankNo}
    @click=${() => openHoBatch(tank.id, tank.tankNo)}
  >
    Hồ ${tank.tankNo}
    <span class=${look}>${text}</span> ${source.label && html`<span class=${source.style}>${source.label}</span>`}
    <b>${showNumber(tank.totalDryWeight, 0)} <small>kg khô</small></b>
    <small>${tank.batchCode} · DRC ${showNumber(tank.avgDRC, 1)}% · ${showNumber(tank.totalWeight, 0)} kg</small>
  </button>`
}

function tankGrid() {
  if (mes.stage !== 'xulymu' || !(workspace()?.showTanks ?? true)) return nothing
  return html`<div class="k-kpis mb-3" id="mesTankGrid" ?hidden=${!mesTankData.length && !mes.tanksUnread}>
    ${
      mes.tanksUnread
        ? html`<div class="alert alert-warning m-0">
            Chưa đọc được danh sách hồ.
            <button type="button" class="btn btn-link p-0" @click=${() => loadTanks(mes.date)}>↻ Thử lại</button>
          </div>`
        : nothing
    }
    ${repeat(mesTankData, ({ id }) => id, tankCard)}
  </div>`
}

function row(batch: ProductionBatch) {
  const may = (action: 'edit' | 'delete') => SxPerm.can('mes', action, batch.processStage)
  const button = (label: string, title: string, run: () => unknown) =>
    html`<button type="button" class="btn btn-link px-1" data-write title=${title} aria-label=${title} @click=${run}>
      ${label}
    </button>`
  return html`<tr>
    <td><b>${batch.batchNo}</b></td>
    <td>${showDay(batch.date)}</td>
    <td>${batch.product}</td>
    <td>${batch.sourceTankCode || '-'}</td>
    <td>${stageText(batch)}</td>
    <td class="k-wrap">${getTCCSSummary(batch)}</td>
    <td class="k-num">${showNumber(batch.inputWeight)}</td>
    <td class="k-num">${showNumber(batch.outputWeight)}</td>
    <td class="k-num">${efficiency(batch).replace('.', ',')}%</td>
    <td><span class=${batch.status === 'completed' ? 'k-st ok' : 'k-st info'}>${statusText(batch)}</span></td>
    <td class="text-nowrap">
      ${may('edit') ? button('✏️', 'Sửa', () => forms.editBatch(batch.id)) : nothing}
      ${may('delete') ? button('🗑️', 'Xóa', () => deleteBatch(batch.id)) : nothing}
      ${may('edit') || may('delete') ? nothing : html`<span title="Không có quyền sửa/xóa">—</span>`}
    </td>
  </tr>`
}

const filterDay = (id: string, label: string) => dateField({ id, label, change: redraw })

function batchList() {
  const found = filteredBatches()
  return html`<details class="card" id="batchTableDetails" open>
    <summary class="card-header">
      📋 Lô sản xuất
      <span class="text-secondary"
        >(${found.length}/${batches.length})${olderComing ? ' · đang tải những lô cũ hơn…' : olderMissing ? ' · chưa tải được những lô cũ hơn' : nothing}</span
      >
    </summary>
    <div class="card-body k-bar py-2">
      ${filterSearch('batchSearch', 'Tìm số hồ, sản phẩm', 'Tìm số hồ, sản phẩm…')}
      ${filterSelect(
        'batchStatusFilter',
        'Trạng thái',
        choices([
          { value: '', label: 'Mọi trạng thái' },
          { value: 'processing', label: 'Đang xử lý' },
          { value: 'taodong_done', label: 'Tạo đông xong' },
          { value: 'completed', label: 'Hoàn thành' },
        ]),
      )}
      ${filterDay('batchDateFrom', 'Từ ngày')} ${filterDay('batchDateTo', 'Đến ngày')}
      ${
        mes.tankNo === undefined || mes.tankId
          ? nothing
          : html`<button type="button" class="btn btn-outline-secondary" @click=${() => selectTank(mes.tankNo!)}>
              Hồ ${mes.tankNo} ✕
            </button>`
      }
      <span class="k-push"></span>
      ${
        SxPerm.can('mes', 'create', 'xulymu')
          ? html`<button
              type="button"
              class="btn btn-outline-secondary"
              id="btnCreateBatchFromStep"
              data-write
              @click=${() => {
                void followToday()
                void forms.openBatchModal()
              }}
            >
              ➕ Tạo lô
            </button>`
          : nothing
      }
      ${busyButton('📊 Xuất Excel', exportBatches, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
    </div>
    <div class="k-scroll" style="max-height:80vh">
      <table class="table table-hover k-table mb-0">
        <thead>
          <tr>
            <th>Số hồ</th>
            <th>Ngày</th>
            <th>Sản phẩm</th>
            <th>Hồ nguồn</th>
            <th>Công đoạn</th>
            <th style="min-width:26rem">Thông số</th>
            <th class="k-num">Đầu vào (kg)</th>
            <th class="k-num">Đầu ra (kg)</th>
            <th class="k-num">Hiệu suất</th>
            <th>Trạng thái</th>
            <th><span class="visually-hidden">Thao tác</span></th>
          </tr>
        </thead>
        <tbody id="batchesTableBody">
          ${
            found.length
              ? repeat(found.slice(0, more), ({ id }) => id, row)
              : html`<tr>
                  <td colspan="11" class="text-center text-secondary">
                    ${isRead(lists.batches, batches) ? 'Chưa có lô sản xuất nào' : 'Chưa đọc được danh sách lô.'}
                  </td>
                </tr>`
          }
        </tbody>
      </table>
      ${
        found.length > more
          ? html`<button
              type="button"
              class="btn btn-link"
              @click=${() => {
                more += FIRST_BATCHES * 2
                redraw()
              }}
            >
              … và ${found.length - more} lô nữa
            </button>`
          : nothing
      }
    </div>
  </details>`
}

export const view = () =>
  html`${head()}
    <div id="mesProcessChain"></div>
    <nav class="k-tabs nav nav-pills my-2" id="xulymuSubtabs" aria-label="Xử lý mủ" ?hidden=${!panes.choice}>
      ${subTab('ho', '🛢 Hồ trộn')} ${subTab('work', '🧪 Xử lý & lô')}
    </nav>
    <section data-pane="ho" ?hidden=${!panes.tanks}>${panes.tanks ? tankBoard() : nothing}</section>
    <section data-pane="work" ?hidden=${!panes.work}>
      ${tankGrid()}
      <div id="coagAccumulationCard"></div>
      <div id="stepDashboard" class="step-dashboard mb-3"></div>
      ${batchList()}
    </section>
    <div id="dailyShiftSchedule" class="d-grid gap-3 mt-3"></div>
    ${updateBanner(lists.batches, lists.records, lists.batchSheets)}`
