import { House } from 'lucide-react'
import type { Screen } from '../foundation/screens.ts'
import { HomeScreen } from '../home/HomeScreen.tsx'

/** Every screen, in the order in which the sidebar links to them. */
export const SCREENS: readonly Screen[] = [
  { id: 'home', title: 'Home', icon: House, place: 'top', component: HomeScreen },
]
