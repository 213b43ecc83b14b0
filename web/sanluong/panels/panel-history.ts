// Who had which panel and when, with this year's dry rubber: of one worker, or of one panel.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { failure, redraw, skeleton } from '#components/screens'
import { SanluongAssign } from './assign'
import { allPanelPeriods } from '#sanluong/catalogs'
import { holdingOf, holdings, type Holding } from '#sanluong/panels/core/holding'
import { toName, workerName } from '#sanluong/core/names'
import { panelKey } from '#sanluong/panels/core/panel-code'
import { workerPanelKey } from '#sanluong/yield/core/yield-allocate'
import { readPairYield, type PairYield } from '#sanluong/yield/pair-yield'
import type { AssignmentLine } from '#records/assignments'
import type { Panel } from '#records/panels'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'

interface History {
  rows?: (Holding & { panel: string; worker: string; name: string; pair: string })[]
  problem?: string
  qk: PairYield | 'waiting' | 'failed'
}

const states: Record<Holding['trangThai'], [look: string, label: string]> = {
  active: ['k-st ok', 'Đang cạo'],
  chua_toi: ['k-st info', 'Chưa tới ngày'],
  closed: ['k-st', 'Đã chuyển'],
  het_hl: ['k-st', 'Hết hiệu lực'],
}

const kilograms = (value = 0) => showNumber(value, 0)

function open(
  title: string,
  panels: () => Panel[],
  ledger: () => Promise<AssignmentLine[]>,
  yieldOf: () => Promise<PairYield>,
) {
  const history: History = { qk: 'waiting' }
  const read = async () => {
    history.problem = undefined
    try {
      const day = today()
      history.rows = holdings(panels(), await ledger()).map((holding) => {
        const { idnhanvien = '', idvc_phancao, ten_congnhan } = holding[0]!
        return {
          ...holdingOf(holding, day)!,
          panel: idvc_phancao,
          worker: idnhanvien,
          name: workerName(idnhanvien) || ten_congnhan || '',
          pair: workerPanelKey(idnhanvien, idvc_phancao),
        }
      })
    } catch (error) {
      console.error(error)
      history.problem = reasonOf(error)
    }
    redraw()
  }
  openDialog({ id: 'histOv', title, size: 'xl', guard: false, body: () => view(history, () => void read()) })
  void read()
  void _fillQkWith(history, yieldOf())
}

async function _fillQkWith(history: History, answer: Promise<PairYield>) {
  try {
    history.qk = await answer
  } catch (error) {
    console.error(error)
    history.qk = 'failed'
  }
  redraw()
}

function view({ rows, problem, qk }: History, again: () => void) {
  if (problem) return failure('Không tải được lịch sử phân công.', problem, again)
  if (!rows) return skeleton()
  const known = typeof qk === 'object' ? qk : undefined
  const cell = (pair: string) => {
    if (!known) return qk === 'failed' ? 'lỗi' : '…'
    return known.ready ? kilograms(known.map[pair]) : '—'
  }
  const total = [...new Set(rows.map(({ pair }) => pair))].reduce((sum, pair) => sum + (known?.map[pair] ?? 0), 0)
  return html`<p>
      Quy khô năm nay:
      <b id="histTotQk">${known ? (known.ready ? `${kilograms(total)} kg` : 'chưa tính') : cell('')}</b>
    </p>
    ${table({
      columns: [
        { label: 'Phần cạo', show: ({ panel }) => html`<b>${panel}</b>` },
        { label: 'Lô', phone: 'none', show: ({ lo }) => lo },
        { label: 'Phiên', phone: 'none', show: ({ phien }) => phien },
        { label: 'Điểm tiếp nhận', phone: 'bare', show: ({ toId }) => toName(toId) },
        {
          label: 'Công nhân',
          phone: 'bare',
          show: ({ name, worker }) => html`${name} <span class="text-secondary">${worker}</span>`,
        },
        { label: 'Từ ngày', show: ({ tuNgay }) => showDay(tuNgay) },
        { label: 'Đến ngày', show: ({ denNgay }) => showDay(denNgay) },
        {
          label: 'Trạng thái',
          phone: 'bare',
          show: ({ trangThai }) => html`<span class=${states[trangThai][0]}>${states[trangThai][1]}</span>`,
        },
        {
          label: 'Quy khô năm nay (kg)',
          number: true,
          phone: 'first',
          show: ({ pair }) => html`<span class="qkcell" data-wp=${pair}>${cell(pair)}</span>`,
        },
      ],
      rows,
      none: 'Chưa từng giữ phần cạo nào.',
      bodyId: 'histBody',
    })}
    <p class="form-text mb-0" id="histReadyNote">${known ? note(known) : nothing}</p>`
}

const note = ({ ready, asOf }: PairYield) =>
  ready
    ? html`Quy khô tính sẵn đến <b>${showDay(asOf)}</b> + cộng hôm nay (tạm tính).`
    : html`⚠️ Chưa có dữ liệu tính sẵn — sang tab Bản đồ bấm <b>♻️ Tính lại SL/lô</b> (hoặc chờ chạy đêm).`

export const openWorkerHistory = (code: string) =>
  open(
    `📜 ${workerName(code) || code} (${code})`,
    () => allPanelPeriods().filter((panel) => panel.idnhanvien === code),
    () => SanluongAssign.historyByWorker(code),
    () => readPairYield('idnhanvien', code),
  )

export const openPanelHistory = (code: string) =>
  open(
    `📜 Phần cạo ${code}`,
    () => allPanelPeriods().filter((panel) => panelKey(panel.idvc_phancao) === panelKey(code)),
    () => SanluongAssign.historyByPhanCao(code),
    () => readPairYield('phanCaoId', code),
  )

publish({ openWorkerHistory, openPanelHistory })
