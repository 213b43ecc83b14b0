// What the result's screens call a product.
import type { ProductFootprint } from '#nortanegreen/engine/footprint'

/** A code that the result does not know stands for itself. */
export const nhanTheoMa = (result: { san_pham: readonly Pick<ProductFootprint, 'ma' | 'nhan'>[] }, code: string) =>
  result.san_pham.find(({ ma }) => ma === code)?.nhan ?? code
