// What land-use planning takes of the lot, as a tab of its dossier, for those who may see the roadmap.
import { html, nothing } from 'lit-html'
import { empty } from '#components/screens'
import { SanluongDossier } from '#sanluong/dossier'
import { SanluongQuyHoach } from '#sanluong/planning/planning'
import { modules } from '#utils/modules'
import { showNumber, sum } from '#utils/numbers'

/**
 * Shows how much of a lot planning takes and how much stays, from the links whose `loKey` is the
 * lot's key. The badge and the tab both go through this filter, which sees only links already
 * loaded. The badge leaves out the links marked `laConLai`, since these take nothing.
 */
const linksOf = (key: string) => SanluongQuyHoach.getLinks().filter(({ loKey }) => loKey === key)

SanluongDossier.register({
  id: 'quyhoach',
  icon: '📐',
  label: 'Quy hoạch',
  order: 10,
  an: () => !modules.CAN_QUYHOACH,
  badge: ({ key }) => linksOf(key).filter(({ laConLai }) => !laConLai).length || '',
  ahead: () => SanluongQuyHoach.load(),
  async render({ key, mapArea, lo }) {
    // The links must be there before the first drawing, as the function returned below reads them
    // without waiting.
    await SanluongQuyHoach.load()
    return () => {
      // Links without a handover year count as 9999 and so come last: 2026, 2028, none.
      const links = linksOf(key).sort((a, b) => (a.namBanGiao || 9999) - (b.namBanGiao || 9999))
      if (!links.length) return empty('Lô này không có trong lộ trình quy hoạch.', nothing, '📐')
      // The double negation turns a missing `laConLai` into false, so each link falls into exactly
      // one of the two sums.
      const area = (kept: boolean) =>
        sum(links.filter(({ laConLai }) => !!laConLai === kept).map(({ dienTich }) => Number(dienTich)))
      const whole = Number(lo.dienTich) || mapArea
      return html`<p>
          Thu hồi <b class="text-danger">${showNumber(area(false), 2)} ha</b>, giữ lại
          <b class="text-success">${showNumber(area(true), 2)} ha</b
          >${whole ? ` · lô rộng ${showNumber(whole, 2)} ha` : ''}
        </p>
        <div class="d-grid gap-2">
          ${links.map(
            ({ duAn, nhom, laConLai, namBanGiaoRaw, namBanGiao, dienTich, soManh = 1 }) =>
              html`<article class="sld-card">
                <b>${laConLai ? '🌳 Cao su giữ lại' : duAn}</b>
                <div>
                  ${showNumber(Number(dienTich), 2)}
                  ha${soManh > 1 ? ` (${soManh} mảnh)` : ''}${
                    laConLai ? '' : ` · bàn giao ${namBanGiaoRaw || namBanGiao || 'chưa rõ năm'} · ${nhom}`
                  }
                </div>
              </article>`,
          )}
        </div>`
    }
  },
})
