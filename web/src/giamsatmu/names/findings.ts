// Page-wide names: findings, reconciliation and reports of the supervisors.
import { addDays, minutesOf } from '#utils/dates'
import { later, laterAs, publish } from '#utils/modules'
import { normCode } from '#utils/text'

// Each group pairs an import function with the export names reached through it, so those modules
// are not among the static imports above. In `laterAs` the left side is the page-wide name and the
// right side the export: `_plateOf` leads to `plateOfRecord`. `_normCode` and `_hm` are bound
// directly to helpers that are already loaded.
publish({
  ...later(
    () => import('#giamsatmu/reconciliation/reconciliation'),
    'dcInit',
    'dcFillTo',
    'loadDoiChieu',
    'dcPhanTich',
    'dcDoiChieuXe',
  ),
  ...later(() => import('#giamsatmu/reconciliation/charts'), 'dcVeBieuDo'),
  ...laterAs(() => import('#giamsatmu/reconciliation/core/days'), { _sd: 'scatterOf' }),
  ...laterAs(() => import('#giamsatmu/reconciliation/core/vehicles'), { _plateOf: 'plateOfRecord' }),
  ...laterAs(() => import('#sanluong/transport/core/wex-vehicle'), { _bienSo: 'vehicleKey' }),
  _normCode: normCode,
  _hm: minutesOf,
  // Fixes the offset at -1, so a caller passes only the day and gets the one before it.
  _prevD: (day: string) => addDays(day, -1),
  ...later(() => import('#giamsatmu/diary/diary'), 'loadNhatKy'),
  ...later(() => import('#giamsatmu/entries/violations'), 'renderViPham', 'saveEntry', 'loadEntries'),
  ...later(() => import('#giamsatmu/technique/core/scale'), 'ktHaoDam', 'ktCol', 'ktDiem', 'ktXepLoai'),
  ...later(
    () => import('#giamsatmu/technique/sheet'),
    'ktRender',
    'ktCalc',
    'ktGoSo',
    'ktKhoaTheoMieng',
    'ktReset',
    'ktSave',
  ),
  ...later(() => import('#giamsatmu/technique/list'), 'ktLoaiPill', 'ktLoadList', 'ktCover', 'ktExport'),
})
