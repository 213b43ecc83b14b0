// What the company may want to correct: the season and the yields that forecasts begin with.

/** Percent of a year's yield by month, January first: the average of 2023 to 2025. */
export const SEASON_SHARES = [7.6, 3.2, 0.9, 2.4, 6.3, 8.1, 9.2, 10.4, 11.3, 13.1, 14.2, 13.3]

/** Percent of the season below which nobody can tell the year's yield from what was harvested. */
export const TOO_EARLY_PERCENT = 5

/** Kg of dry rubber per hectare and year by tapping age, from the first year on. */
export const NORM_YIELDS = [
  800, 1150, 1450, 1650, 1800, 1900, 2000, 2050, 2100, 2100, 2050, 2000, 1950, 1900, 1850, 1800, 1750, 1700, 1650, 1600,
  1550, 1450, 1350, 1250, 1150, 1050, 950,
]
/** Years from planting to the first tapping. */
export const YEARS_TO_TAPPING = 7

/** Years of the forecast. */
export const NAM_DAU = 2026
export const NAM_CUOI = 2035
