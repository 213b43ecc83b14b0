// The catalog of works as administrators edit it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import type { FarmingTemplate } from '#records/farming-calendar'
import { me } from '#utils/me'
import { farmingYear, SanluongNongVu } from './calendar'
import { GARDEN_KINDS, MINUTES_NAMES } from './constants'
import { showMonths } from './core/months'
import { templateCode, isMilestone } from './core/tasks'
import { ageRange, noTemplates, triggerText } from './year-view'

const under = (text: string | undefined) => (text ? html`<div class="small text-secondary">${text}</div>` : nothing)
const minutesText = (template: FarmingTemplate) => {
  const { loaiBB, bbBenh } = template
  if (isMilestone(template)) return '— (mốc, không giao)'
  return loaiBB ? `${MINUTES_NAMES[loaiBB] ?? loaiBB}${bbBenh ? ` · ${bbBenh}` : ''}` : ''
}

const line = (template: FarmingTemplate) =>
  html`<tr style=${template.an ? 'opacity:.55' : ''}>
    <td class="k-wrap">
      <b>${template.ten}</b> ${isMilestone(template) ? html`<span class="badge text-bg-secondary">mốc</span>` : nothing}
      ${template.an ? html`<span class="badge text-bg-secondary">ẩn</span>` : nothing}${under(templateCode(template))}
    </td>
    <td>${template.nhom}</td>
    <td>${GARDEN_KINDS[template.apDung || 'TAT_CA']}${under(ageRange(template))}</td>
    <td>${triggerText(template)}${under(template.suKien)}</td>
    <td data-label="Tháng">${showMonths(template)}</td>
    <td data-label="Lần/đợt">${template.lap || 1}</td>
    <td>${template.dvt}</td>
    <td class="text-wrap">${minutesText(template)}</td>
    <td class="k-wrap">${template.tieuChi}${template.canCu ? html`<div><i>${template.canCu}</i></div>` : nothing}</td>
    ${
      me.may('garden.manage')
        ? html`<td class="k-end">
            <button
              type="button"
              class="btn btn-link"
              title="Sửa"
              aria-label="Sửa việc ${template.ten}"
              @click=${() => void SanluongNongVu.suaMau(templateCode(template))}
            >
              ✎
            </button>
          </td>`
        : nothing
    }
  </tr>`

export const templateView = () =>
  html`<div class="k-bar align-items-center mb-2">
      ${
        me.may('garden.manage')
          ? html`<span
                >Bạn sửa được danh mục. Thay đổi áp vào kế hoạch khi bấm ⚙ Sinh kế hoạch (việc đội đã báo được
                giữ).</span
              >
              <span class="k-push"
                >${busyButton('Nạp bộ mẫu đề xuất', SanluongNongVu.napMau, { look: 'btn btn-outline-secondary', busy: 'Đang nạp…' })}
                ${button('➕ Thêm việc', () => void SanluongNongVu.suaMau(), { look: 'btn btn-primary' })}</span
              >`
          : 'Chỉ admin / phòng KTNN sửa danh mục.'
      }
    </div>
    ${
      farmingYear.templates.length
        ? html`<div class="card">
            <div class="k-scroll">
              <table class="table table-hover k-table k-stack mb-0">
                <thead>
                  <tr>
                    <th>Công việc</th>
                    <th>Nhóm</th>
                    <th>Áp dụng</th>
                    <th>Kích hoạt</th>
                    <th>Thời gian</th>
                    <th>Lần/đợt</th>
                    <th>ĐVT</th>
                    <th>Biên bản nghiệm thu</th>
                    <th>Tiêu chí / căn cứ</th>
                    ${me.may('garden.manage') ? html`<th class="k-end"></th>` : nothing}
                  </tr>
                </thead>
                <tbody>
                  ${farmingYear.templates.map(line)}
                </tbody>
              </table>
            </div>
          </div>`
        : farmingYear.problem
          ? nothing
          : noTemplates()
    }`
