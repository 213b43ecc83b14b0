import { html } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { dateRange, presets } from '#components/fields/date-range'
import { redraw, typed } from '#components/screens'
import { tree, type TreeNode } from '#components/tables/tree'
import { unlessTyped } from '#components/fields/unless-typed'
import { uploadZone } from '#components/fields/upload-zone'
import { today } from '#utils/dates'
import { matchesQuery } from '#utils/text'

let range = presets.week[1](today())
let files: string[] = []
const stored = { name: 'Tổ 2 Suối Ngọc', team: 'Đội 2', day: '2025-10-14' }
let teams = ['Đội 1', 'Đội 2', 'Đội 3']
const open = new Set(['company'])
let chosen = 'garden-1'

const nodes: TreeNode[] = [
  {
    id: 'company',
    label: '🏢 Công ty',
    extra: html`<span class="k-st ok">Đang hoạt động</span>`,
    children: [1, 2, 3].map((garden) => ({
      id: `garden-${garden}`,
      label: `🌳 Nông trường ${garden}`,
      extra: html`<span class="text-secondary">${garden * 12} người</span>`,
      children: ['A', 'B'].map((team) => ({ id: `team-${garden}${team}`, label: `Tổ ${garden}${team}` })),
    })),
  },
]
const others = () => {
  stored.name += ' (đổi tên)'
  stored.team = 'Đội 3'
  teams = [`Đội ${teams.length + 1} (mới)`, ...teams]
  redraw()
}

export const view = () =>
  html`<form class="k-bar" role="search" @submit=${(event: Event) => event.preventDefault()}>
      ${dateRange({
        ...range,
        change(next) {
          range = next
          redraw()
        },
      })}
      <div>
        <label class="form-label" for="find">Tìm kiếm</label>
        <input class="form-control" id="find" type="search" placeholder="🔍 Tìm đội…" @input=${redraw} />
      </div>
      <span class="text-secondary">${teams.filter((team) => matchesQuery(typed('find'), team)).join(', ')}</span>
    </form>
    <div class="row g-3">
      <div class="col-lg-6">
        <section class="card h-100">
          <div class="card-header k-bar align-items-center">
            <h2 class="h5 m-0">Giá trị đã lưu</h2>
            ${button('Người khác vừa sửa', others, { look: 'btn btn-sm btn-outline-secondary k-push' })}
          </div>
          <div class="card-body d-grid gap-3">
            <div>
              <label class="form-label" for="name">Tên tổ</label>
              <input class="form-control" id="name" .value=${unlessTyped(stored.name)} />
            </div>
            <div>
              <label class="form-label" for="team">Đội</label>
              <select class="form-select" id="team" .value=${unlessTyped(stored.team)}>
                ${choices(teams)}
              </select>
            </div>
            <div>
              <label class="form-label" for="day">Ngày thành lập</label>${dateField({ id: 'day', value: stored.day })}
            </div>
            ${uploadZone({
              multiple: true,
              accept: '.pdf,image/*',
              note: 'PDF hoặc ảnh',
              pick(picked) {
                files = picked.map(({ name }) => name)
                redraw()
              },
            })}
            ${files.join(', ')}
          </div>
        </section>
      </div>
      <div class="col-lg-6">
        <section class="card h-100">
          <h2 class="card-header h5 m-0">Cây đơn vị</h2>
          <div class="card-body">
            ${tree({
              nodes,
              open,
              chosen,
              pick(id) {
                chosen = id
                redraw()
              },
            })}
          </div>
        </section>
      </div>
    </div>`
