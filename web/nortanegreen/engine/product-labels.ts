// How screens and the dossier name a product: by its name, with the code behind it where two share the name.

interface Named {
  ma: string
  ten?: string | null
}

export function bangNhanSanPham(products: readonly Named[]): Map<string, string> {
  const nameOf = (product: Named) => product.ten?.trim() || product.ma
  const uses = new Map<string, number>()
  for (const product of products) uses.set(nameOf(product), (uses.get(nameOf(product)) ?? 0) + 1)
  return new Map(
    products.map((product) => {
      const name = nameOf(product)
      return [product.ma, uses.get(name)! > 1 && name !== product.ma ? `${name} (${product.ma})` : name]
    }),
  )
}

/** The same products, each with its label as `nhan`. */
export function ganNhanSanPham<Product extends Named>(products: readonly Product[]): (Product & { nhan: string })[] {
  const labels = bangNhanSanPham(products)
  return products.map((product) => ({ ...product, nhan: labels.get(product.ma)! }))
}
