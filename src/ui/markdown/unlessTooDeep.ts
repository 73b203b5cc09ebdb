/**
 * Lists or quotes in thousands of levels are too much for a renderer, and a text may come from
 * anyone. Its signs are then shown as they are.
 */
export function unlessTooDeep<Rendered>(render: () => Rendered, asItIs: Rendered): Rendered {
  try {
    return render()
  } catch (error) {
    if (error instanceof RangeError) return asItIs
    throw error
  }
}
