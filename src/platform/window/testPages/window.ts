/** The page of the window in the tests of this folder: one web tab, one popup, and what they tell. */

import { canShowWebPages, WebView, type WebViewListener } from '../../../bridge/webView.ts'

const told: unknown[] = []
const answers: ((text: string | null) => void)[] = []

function listener(who: string): WebViewListener {
  return {
    onAddress: (url) => told.push([who, 'address', url]),
    onLoading: (loading) => told.push([who, 'loading', loading]),
    onLooks: ({ title, icon }) => told.push([who, 'looks', title, icon]),
    onFailure: (kind) => told.push([who, 'failure', kind]),
    onOpenTab: (url) => told.push([who, 'open tab', url]),
    onClosed: () => told.push([who, 'closed']),
    onQuestionOver() {},
    onQuestion({ kind, site, text, answer }) {
      told.push([who, kind, site, text])
      answers.push(answer)
    },
    onPopup({ width, height, show }) {
      told.push([who, 'popup', width, height])
      show(element('popup'), listener('popup'))
    },
  }
}

const element = (id: string) => document.getElementById(id) as HTMLElement
const tab = canShowWebPages() && new WebView(element('tab'), listener('tab'))

Object.assign(window, { tab, told, answers })
