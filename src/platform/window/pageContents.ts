/** What can be done to a page from outside as if by the person: the window's own or a web tab's. */

import { REPLACE_WORD_CHANNEL } from '../../bridge/channels.ts'
import type { Push } from './bridgeHost.ts'
import type { EditCommand, PageContents } from './menus.ts'
import type { Session } from './protocol.ts'

export function pageContents(session: Session, push: Push): PageContents {
  return {
    // The system's clipboard and the page's own "undo" take part, as with the real keys.
    async edit(command: EditCommand) {
      await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
    },
    async replaceMisspelling(word) {
      push(REPLACE_WORD_CHANNEL, word)
    },
  }
}
