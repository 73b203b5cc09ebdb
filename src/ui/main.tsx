import './foundation/trustedTypes.ts'
import './foundation/theme.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { Application } from './shell/Application.tsx'
import { showOnlyCutNames } from './shell/cutNames.ts'
import { keepDoubleClicksTogether } from './shell/doubleClicks.ts'
import { refuseDroppedFiles } from './shell/droppedFiles.ts'
import { keepUndoInEmptyText } from './shell/emptyUndo.ts'
import { actOncePerPress } from './shell/heldKeys.ts'
import { clickWhatWasPressed } from './shell/movedClicks.ts'
import { refocusAfterNativeDialogs } from './shell/nativeDialogs.ts'
import { scrollWhatIsRead } from './shell/pageKeys.ts'
import { SCREENS } from './shell/screenList.ts'

// Otherwise the first text is drawn in another font, and jumps when this one is there.
document.fonts.load('1em InterVariable')
refocusAfterNativeDialogs()
refuseDroppedFiles()
clickWhatWasPressed()
scrollWhatIsRead()
keepUndoInEmptyText()
showOnlyCutNames()
keepDoubleClicksTogether()
actOncePerPress()
createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Application screens={SCREENS} />
  </StrictMode>,
)
// Nobody copies anything before the first screen is there.
import('./editors/pasting/copiedParts.ts').then(
  (module) => module.copyPartsAsShown(),
  () => {}, // the browser copies, then
)
