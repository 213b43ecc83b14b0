// Page-wide names: findings, reconciliation and reports of the supervisors.
import { later, publish } from '#utils/modules'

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
  ...later(() => import('#giamsatmu/reconciliation/core/days'), '_sd'),
  ...later(() => import('#giamsatmu/reconciliation/core/vehicles'), '_normCode', '_plateOf', '_bienSo'),
  ...later(() => import('#giamsatmu/diary/diary'), '_hm', '_prevD', 'loadNhatKy'),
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
