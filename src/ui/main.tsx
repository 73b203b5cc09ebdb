import './foundation/trustedTypes.ts'
import './foundation/theme.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { Application } from './shell/Application.tsx'
import { refocusAfterNativeDialogs } from './shell/nativeDialogs.ts'

refocusAfterNativeDialogs()
createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Application />
  </StrictMode>,
)
