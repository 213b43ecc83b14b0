// A company with teams and factories of its own: nothing falls back on names that it does not have.
import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { reportedFactory } from '#chatluong/statistics/statistics-period'
import { EudrFactories } from '#eudr/factories'
import { goiMoi } from '#hosomuasam/core/package'
import { veTabChung } from '#hosomuasam/editor/general-tab'
import { veDonViSuDung } from '#hosomuasam/people/user-units'
import { openFactoryForm } from '#nhansu/modals/catalogs'
import { nhapExcel } from '#nortanegreen/entry/import-screen'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import type { BlendingTank } from '#records/blending'
import { company } from '#records/company'
import { templateSheets } from '#sanluong/panels/panel-template'
import { teamCodeOfUnit, DOI } from '#sanluong/tracking/core/series'
import { tankAllocations } from '#sanluong/transport/core/transport-rules'
import { workspaces } from '#sanxuat/core/stages'
import { modules, publish } from '#utils/modules'

// Vitest lifts this call above the imports, so the modules imported at the top already find this
// company. The expectations rest on its pairs: area A01 has the factory SN, which takes field
// latex, and the team NL; area A02 has BT, which takes coagulum, and the team TH.
vi.mock('#records/company', () => ({
  company: {
    areas: { A01: 'Suối Ngọc', A02: 'Bến Tranh' },
    factories: {
      SN: { name: 'Nhà máy Suối Ngọc', shortName: 'Suối Ngọc', area: 'A01', line: 'field-latex', ovens: ['LO1'] },
      BT: { name: 'Nhà máy Bến Tranh', shortName: 'Bến Tranh', area: 'A02', line: 'coagulum', ovens: ['LO2'] },
    },
    teams: { NL: { name: 'Nông Lâm', area: 'A01' }, TH: { name: 'Tân Hòa', area: 'A02' } },
  },
}))

test('two teams and two factories of its own are what its pages and its server work with', async () => {
  await withBackend() // all of the server's files are read for it

  const dsMau = () => [{ id: 'lo', ten: 'Theo lô', phamVi: 'he_thong', tenPhamVi: '', nhomTheo: 'lo' }]
  // Only the members needed for the list of templates are given, hence the cast. They are
  // published before the module that draws the dialog is imported and opened.
  publish({ HoiAI: { _noi: { dsMau, lamMoiMau: async () => {} } } as unknown as typeof modules.HoiAI })
  const { HoiAIBaoCao } = await import('#components/assistant/report-templates')
  HoiAIBaoCao.mo()
  // A function and not a list, because `waitFor` has to read the page anew at each attempt until
  // the options are there.
  const offered = () => [...document.querySelectorAll('[role=dialog] option')].map(({ textContent }) => textContent)
  await vi.waitFor(() => expect(offered()).toEqual(['Tất cả các đội', 'Nông Lâm', 'Tân Hòa']))
  HoiAIBaoCao.dong()

  // The team is found by the name inside the unit: 'NT Tân Hòa' contains 'Tân Hòa' and gives TH.
  expect([DOI, teamCodeOfUnit('NT Tân Hòa')]).toEqual([['NL', 'TH'], 'TH'])
  // Nông Lâm lies in A01, where SN takes latex, so SN alone is allowed. In the same way coagulum
  // from Tân Hòa, in A02, may go to BT alone.
  expect(EudrFactories.resolve(['NT Nông Lâm'], 'latex').allowed).toEqual(['SN'])
  expect(EudrFactories.resolve(['Đội sản xuất Tân Hòa'], 'TAP')).toMatchObject({ team: 'MR', allowed: ['BT'] })
  // The last code belongs to neither factory of this company, and is still expected to be reported
  // under one of its names.
  expect(['SN', 'BT', 'NMMO'].map(reportedFactory)).toEqual(['Suối Ngọc', 'Bến Tranh', 'Bến Tranh'])
  // The line of each factory decides its workspace: 'field-latex' gives 'muNuoc', 'coagulum' gives
  // 'muTap'.
  expect(workspaces).toMatchObject({ SN: [{ lineGroup: 'muNuoc' }], BT: [{ lineGroup: 'muTap' }] })
  const tank = { factory: 'SN', date: '2026-10-02', allocations: [{ soXe: '1A', ngay: '2026-10-02', allocatedKg: 9 }] }
  // One tank with one allocation of 2 October, asked for by its month, has to come out exactly
  // once.
  expect(tankAllocations('2026-10', [tank as BlendingTank]).a1).toHaveLength(1)
})

test('forms and templates give its own names as examples', async () => {
  const pack = goiMoi(undefined, 'an', '2026-10-01')
  const sheet = { ten: 'LCI', cot: [], goi_y: {}, xem_truoc: [] }
  const page = { nhap: { tep: 'a.xlsx', cauTruc: { sheet: [sheet] } } } as unknown as ScreenContext
  // Both elements must exist before drawing starts: `main` receives the three rendered parts, and
  // the second is there for dialogs.
  document.body.innerHTML = '<main></main><div id="dialogs"></div>'
  render([veTabChung(pack), veDonViSuDung(pack), nhapExcel.ve(page)], document.querySelector('main')!)
  // Opened before the placeholders are collected, or the example in its form would be missing from
  // them.
  openFactoryForm()
  const hints = [...document.querySelectorAll('[placeholder]')].map((field) => field.getAttribute('placeholder'))
  // Other placeholders may stand between these, in any order; only the absence of one of the four
  // fails.
  expect(hints).toEqual(
    expect.arrayContaining([
      'Nhà máy chế biến Suối Ngọc',
      'Đơn vị — đầu ô ký (NMCBCS Suối Ngọc)',
      'ví dụ: Nhà máy Suối Ngọc',
      'VD: NM Suối Ngọc (A01)',
    ]),
  )
  // The example code begins with NL, the key of the team named beside it.
  expect(templateSheets()[0]!.rows[1]).toEqual(expect.arrayContaining(['Đội sản xuất Nông Lâm', 'NL10.12022_D01']))
})

test('a company with one reception area is offered no other', async () => {
  // Changes the mocked company itself, which all tests here share, and nothing puts the area back.
  // The test therefore has to stay last: the ones above need A02. The deletion also comes before
  // the import, so the module cannot have read two areas while loading.
  delete (company.areas as { A02?: string }).A02
  publish({ currentUser: { id: 'tester', role: 'admin' } })
  const { acceptanceTools } = await import('#sanluong/yield/yield-acceptance')
  render(acceptanceTools(), document.body)
  // Trimmed, because the template may leave line breaks and spaces around the text of an option.
  const offered = [...document.querySelectorAll('#ylDvcs option')].map(({ textContent }) => textContent!.trim())
  expect(offered).toEqual(['Tất cả khu vực', 'Khu Suối Ngọc (A01)'])
})
