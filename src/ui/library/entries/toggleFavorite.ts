/** The last mark that was asked for, by item, until it is on screen. */
const asked = new Map<string, { favorite: boolean; done: Promise<unknown> }>()

/**
 * Turns a heart round: the one that shows, or the one that was asked for since. So a second click
 * takes back the first, however quick. `save` is done when the list shows what it has saved.
 */
export function toggleFavorite(
  item: { key: string; favorite: boolean },
  save: (favorite: boolean) => Promise<unknown>,
): Promise<unknown> {
  const last = asked.get(item.key)
  const favorite = !(last ?? item).favorite
  // One after the other, so that the last one counts.
  const saved = (last?.done ?? Promise.resolve()).then(() => save(favorite))
  const next = { favorite, done: saved.catch(() => {}) }
  asked.set(item.key, next)
  return saved.finally(() => {
    if (asked.get(item.key) === next) asked.delete(item.key)
  })
}
