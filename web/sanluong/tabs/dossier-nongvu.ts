// The farming tasks of a lot and what supervisors wrote of them, as a tab of its dossier.
import { html } from 'lit-html'
import { SanluongDossier } from '#sanluong/dossier'
import { page } from '#sanluong/farming/calendar'

SanluongDossier.register({
  id: 'nongvu',
  icon: '🌱',
  label: 'Nông vụ',
  order: 11,
  render: async ({ key }) => {
    if (!page) return html`<p>Đang khởi tạo…</p>`
    const { lotYear } = await import('#sanluong/farming/lot-year')
    return lotYear(key)
  },
})
