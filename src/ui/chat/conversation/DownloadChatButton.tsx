import { Check, Download } from 'lucide-react'
import { markdownFilename } from '../../../shared/text/markdownFilename.ts'
import { useAiAssist } from '../../assist/useAiAssist.tsx'
import { problemSentence } from '../../foundation/api/problemSentence.ts'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { useBriefly } from '../../foundation/useBriefly.ts'
import type { OpenChat } from '../session/useChatSession.ts'
import { chatToMarkdown } from '../texts/chatMarkdown.ts'
import { UNTITLED_CHAT } from '../texts/chatTexts.ts'

export function DownloadChatButton({ chat }: { chat: OpenChat }) {
  const { session, messages, busy } = chat
  const local = useAiAssist()?.status?.local
  const { shown: saved, show: showSaved } = useBriefly('Saved')

  async function download() {
    const title = chat.title.trim() || UNTITLED_CHAT
    try {
      const saved = await window.brindleWick?.saveFile(
        'Download chat',
        markdownFilename(title),
        chatToMarkdown({ title, messages, exportedAt: new Date(), local }),
        'markdown',
      )
      if (saved) showSaved()
    } catch (error) {
      session.showError(problemSentence(error, "The chat couldn't be saved. Try again."))
    }
  }

  function hint() {
    if (saved) return 'Saved'
    return busy
      ? 'Wait for the reply to finish, then download the chat.'
      : 'Save this chat as a Markdown file'
  }
  return (
    <IconButton
      label={saved ? 'Saved' : 'Download chat'}
      hint={hint()}
      disabled={busy || messages.length === 0}
      onClick={download}
    >
      {saved ? <Check aria-hidden /> : <Download aria-hidden />}
    </IconButton>
  )
}
