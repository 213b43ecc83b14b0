/** Two lot codes name the same lot exactly when their keys are equal: "va-10_1-2022" → "VA10.12022". */
export const _loKeyOf = (code: unknown) =>
  String(code ?? '')
    .replace(/[-\s]/g, '')
    .replace(/_/g, '.')
    .toUpperCase()
