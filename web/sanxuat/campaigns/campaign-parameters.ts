// How a campaign's coagulum is crumbed: a row on the card of its compartment.
import type { LineRecord } from '#records/line-records'
import { usualOf } from '#sanxuat/core/usual-parameters'
import { entryTable } from '#sanxuat/processing/entry-table'
import { html } from 'lit-html'
import { typed } from './campaign-block'

/**
 * Each key is both the column of the typed cell and the name under which the value is stored in
 * `params`, so renaming one would hide stored values. `usual` is only header text; the cell takes
 * its usual range from usualOf.
 */
export const campaignParameters = [
  { key: 'paramKichThuocHat', label: 'Kích thước hạt (mm)', usual: '5 - 8 mm' },
  { key: 'paramChieuSauBon', label: 'Chiều sâu bồn (cm)', usual: '50 - 60 cm' },
  { key: 'paramKLHoc', label: 'KL mỗi hộc (kg)', usual: 'kg/hộc' },
  { key: 'paramTGDeRao', label: 'TG để ráo (h)', usual: '≥ 2 h' },
] as const

/**
 * One place for each campaign. follow acts on other prefixes only, so typing here changes no other
 * cell.
 */
export const parameterPlace = ({ id }: LineRecord) => `dot|${id}`

/**
 * A campaign without crumbing data gives null at any missing step, and its cells start empty.
 */
export const parameterTable = (record: LineRecord, name: string, readonly: boolean) =>
  entryTable({
    label: `Thông số gia công cơ học, ${name}`,
    columns: ['', ...campaignParameters.map(({ label, usual }) => html`${label}<br /><small>${usual}</small>`)],
    rows: html`<tr>
      <th scope="row" class="k-fix">⚙️</th>
      ${campaignParameters.map(({ key, label }) =>
        typed().cell(parameterPlace(record), key, record.stageData?.taohat?.params?.[key] ?? null, {
          kind: 'number',
          usual: usualOf(key),
          label: `${label}, ${name}`,
          readonly,
        }),
      )}
    </tr>`,
  })
