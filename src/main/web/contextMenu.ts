/*
 * Builds the right-click menu of a web page from up to three groups: the usual entries, those for
 * a link, and the steps through the page's history. It waits for the page to say which steps are
 * possible, so the menu shows the state at the time of the click.
 */
import type { Guest } from '../../platform/window/guest.ts'
import type { ContextMenuParams, MenuEntry } from '../../platform/window/menus.ts'
import { isWebTabUrl } from '../../shared/web/webTabs.ts'

interface MenuPlace {
  /** The entries that every right-click menu of the application has there. */
  usual: MenuEntry[]
  copyText(text: string): Promise<void>
  openLink(address: string): void
}

/** The right-click menu in web tabs and their popups. */
export async function buildWebContextMenu(
  page: Guest,
  { linkURL }: Pick<ContextMenuParams, 'linkURL'>,
  { usual, copyText, openLink }: MenuPlace,
): Promise<MenuEntry[]> {
  const { canGoBack, canGoForward } = await page.historySteps()
  const link: MenuEntry[] = [
    { label: 'Copy link', choose: () => copyText(linkURL) },
    { label: 'Open link in browser', choose: () => openLink(linkURL) },
  ]
  const steps: MenuEntry[] = [
    { label: 'Back', enabled: canGoBack, choose: () => page.step('back') },
    { label: 'Forward', enabled: canGoForward, choose: () => page.step('forward') },
    { label: 'Reload', choose: () => page.step('reload') },
  ]
  // Empty groups go before separators are added, so none stands first or doubled. On a bare page
  // without usual entries, the steps become group 0 and get no separator.
  const groups = [usual, isWebTabUrl(linkURL) ? link : [], steps]
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, index) => (index === 0 ? group : ['separator', ...group]))
}
