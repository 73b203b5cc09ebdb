import './foundation/trustedTypes.ts'
import './foundation/theme.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'

createRoot(document.getElementById('root')!).render(<StrictMode />)
