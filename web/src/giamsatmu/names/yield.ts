// Page-wide names: the harvest against its plan.
import { later, publish } from '#utils/modules'

publish({
  ...later(() => import('#giamsatmu/quality/quality'), 'loadQuality'),
  ...later(() => import('#giamsatmu/month/month'), '_bcCuoiThang', 'loadBaoCao', 'bcExport'),
  ...later(() => import('#giamsatmu/yield/tables'), 'callYield', 'loadCum'),
  ...later(() => import('#giamsatmu/yield/core/cumulative'), 'aggByDoi'),
  ...later(() => import('#giamsatmu/yield/overview'), 'loadHomNay', '_cumNote', 'loadOverview'),
  ...later(
    () => import('#giamsatmu/yield/lots'),
    'loadYield',
    'renderYield',
    '_yNS',
    '_yNSTen',
    '_yDaiNgay',
    '_kpiNangSuat',
    'drawYChart',
    '_xlNgay',
    '_xlSan',
    'exportYield',
  ),
  ...later(() => import('#giamsatmu/yield/plan'), 'khPlanByIdphongban', 'loadPlan'),
  ...later(() => import('#giamsatmu/yield/decline'), 'ktSutGiam', 'sgRender'),
})
