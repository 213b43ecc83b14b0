// The copy of a position confirmation that a person takes along: one page that needs nothing else.
import type { PositionNotice, PositionRecord } from '#records/position-commitment'
import { showDayTime } from '#utils/dates'
import { escapeHtml as esc } from '#utils/html'
import { settings } from '#utils/settings'

export function recordPage(record: PositionRecord, notice: PositionNotice) {
  const { luaChon, luc, ma, phienBan, yKien, app, thietBi, hash } = record
  const rows = [
    ['Lựa chọn', luaChon === 'agree' ? 'ĐỒNG Ý ghi vị trí trong thời gian làm việc' : 'KHÔNG ĐỒNG Ý ghi vị trí'],
    ['Thời điểm', showDayTime(luc)],
    ['Mã bản ghi', ma],
    ['Phiên bản thông báo', phienBan],
    ['Ý kiến', yKien],
    ['Ứng dụng', app],
    ['Thiết bị', thietBi?.ua],
    ['Mã băm (SHA-256)', hash],
  ].flatMap(([name, value]) => (value ? [`<tr><th>${name}</th><td>${esc(value)}</td></tr>`] : []))
  const same = notice.phienBan === phienBan
  return `<!doctype html>
<html lang="vi">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Xác nhận định vị ${esc(ma)}</title>
<style>
body { max-width: 45rem; margin: 1.5rem auto; padding: 0 1rem; font: 16px/1.5 "Segoe UI", Roboto, Arial, sans-serif; color: #16211a; }
h1 { font-size: 1.4rem; } h2 { margin-top: 2rem; font-size: 1.15rem; }
th { width: 11rem; text-align: left; vertical-align: top; font-weight: 600; } td { overflow-wrap: anywhere; }
th, td { padding: .35rem .5rem .35rem 0; border-bottom: 1px solid #d3dcd6; }
.text { white-space: pre-line; }
</style>
</head>
<body>
<p>${esc(settings.companyName)}</p>
<h1>Bản sao xác nhận điện tử về việc ghi vị trí</h1>
<table>${rows.join('\n')}</table>
<h2>${esc(notice.tieuDe)}</h2>
<p>Phiên bản ${esc(notice.phienBan)}${same ? '' : `, đang có hiệu lực. Xác nhận trên được ghi theo phiên bản ${esc(phienBan)}.`}</p>
<div class="text">${esc(notice.vanBan)}</div>
</body>
</html>
`
}
