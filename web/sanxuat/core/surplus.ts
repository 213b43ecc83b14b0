// Beside the dry rubber that it was made of, does a product weigh more than the company's norm allows?

/** `norm`: percent. Where nobody knows the dry rubber there is nothing to ask. */
export const isBeyond = (made: number, dry: number, norm: number) => dry > 0 && made > dry * (1 + norm / 100)
