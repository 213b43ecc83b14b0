// The plots of a statement as the file that the EU's information system takes.
import { showAlert, showConfirm } from '#components/dialog'
import { showToast } from '#components/toast'
import { countryCode } from '#eudr/dds/core/statement'
import { cleanOutline, fileErrors, type Planar, type StatementFeature } from '#eudr/dds/core/statement-outlines'
import { hectares } from '#utils/map/geo'
import { modules } from '#utils/modules'
import { round } from '#utils/numbers'
import { saveFile } from '#utils/papers/save-file'
import { statementBook, countryOf, plotsOf } from './statement-store'
import { EudrSettings } from '#eudr/settings'
import { EudrToll } from '#eudr/toll/toll'

let planar: Promise<Planar | undefined> | undefined
const loadPlanar = () =>
  (planar ??= import('#eudr/dds/core/planar').catch((error: unknown) => {
    console.warn('[DDS GeoJSON] không tải được thư viện hình học:', error)
    return undefined
  }))

const MAX_LINES = 25
const listed = (lines: readonly string[]) =>
  [
    ...lines.slice(0, MAX_LINES).map((line) => `• ${line}`),
    lines.length > MAX_LINES ? `… và ${lines.length - MAX_LINES} dòng nữa` : '',
  ]
    .filter(Boolean)
    .join('\n')

export async function exportGeoJSON(id: string) {
  const statement = statementBook.byId(id)
  if (!statement) return
  const { code, plotCodes = [], prodCountry, country } = statement
  const [tools, find] = await Promise.all([loadPlanar(), plotsOf(statement)])
  const missing = plotCodes.filter((plot) => !find(plot)?.outlines.length)
  if (missing.length || !plotCodes.length) {
    const why = missing.length
      ? `${missing.length} lô nguồn chưa có tọa độ:\n${listed(missing)}`
      : 'DDS không có lô nguồn.'
    return showAlert(`${why}\n\nBổ sung bản đồ vườn rồi xuất lại.`, '✕ Chưa xuất được GeoJSON')
  }

  const declared = countryCode(prodCountry || country) // '' for several countries
  if (!declared) await Promise.all([EudrToll.ensureLoaded(), modules.eudrIsPartner || EudrSettings.init()])
  const warnings: string[] = []
  const plots = new Map(plotCodes.map((plot) => [find(plot)!.key, find(plot)!])) // several codes may name one plot
  const features = [...plots.values()].map(({ code: place, owner, outlines }): StatementFeature => {
    const geometry = cleanOutline(tools, outlines, (warning) => warnings.push(`${place}: ${warning}`)) ?? null
    const properties = {
      ProductionPlace: place,
      ProducerCountry: declared || countryCode(countryOf(owner)),
      Area: round(hectares(geometry), 4),
    }
    return { type: 'Feature', properties, geometry }
  })
  const errors = fileErrors(features)
  const told = warnings.length ? `\n\nĐã chỉnh khi xuất:\n${listed(warnings)}` : ''
  if (errors.length) {
    const question = `Tệp còn ${errors.length} lỗi, hệ thống EU sẽ từ chối:\n${listed(errors)}${told}\n\nVẫn tải tệp về để xem?`
    if (!(await showConfirm(question, '⚠ GeoJSON chưa đạt'))) return
  }
  const file = JSON.stringify({ type: 'FeatureCollection', features })
  saveFile(`${code || id}.geojson`, file, 'application/geo+json')
  if (!errors.length) showToast(`Đã xuất GeoJSON: ${features.length} lô`, 'success')
  if (warnings.length && !errors.length) await showAlert(told.trim(), 'Tệp GeoJSON đạt yêu cầu của EU')
}
