// Page-wide names: the harvest against its plan.
import { lastDay, showDay } from '#utils/dates'
import { later, laterAs, publish } from '#utils/modules'

// `_bcCuoiThang` and `_xlNgay` are bound directly to date helpers; the other names go through
// import functions. The overview and lots modules stand here twice, because `later` keeps an
// export's own name while `laterAs` gives it another, such as `_yNS` for `comparedYield`. An
// export renamed there needs its string changed here too.
publish({
  ...later(() => import('#giamsatmu/quality/quality'), 'loadQuality'),
  _bcCuoiThang: lastDay,
  ...later(() => import('#giamsatmu/month/month'), 'loadBaoCao', 'bcExport'),
  ...later(() => import('#giamsatmu/yield/tables'), 'callYield', 'loadCum'),
  ...later(() => import('#giamsatmu/yield/core/cumulative'), 'aggByDoi'),
  ...later(() => import('#giamsatmu/yield/overview'), 'loadHomNay', 'loadOverview'),
  ...laterAs(() => import('#giamsatmu/yield/overview'), { _cumNote: 'countedUntilNote' }),
  ...later(() => import('#giamsatmu/yield/lots'), 'loadYield', 'renderYield', 'drawYChart', 'exportYield'),
  ...laterAs(() => import('#giamsatmu/yield/lots'), {
    _yNS: 'comparedYield',
    _yNSTen: 'comparedYieldName',
    _yDaiNgay: 'isLongPeriod',
    _kpiNangSuat: 'yieldTile',
    _xlSan: 'hasSomethingToExport',
  }),
  _xlNgay: showDay,
  ...later(() => import('#giamsatmu/yield/plan'), 'khPlanByIdphongban', 'loadPlan'),
  ...later(() => import('#giamsatmu/yield/decline'), 'ktSutGiam', 'sgRender'),
})
