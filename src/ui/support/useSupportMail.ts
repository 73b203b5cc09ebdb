import { useState } from 'react'
import type { BrindleWickApi, SavedDiagnostics } from '../../bridge/types.ts'
import { SUPPORT_EMAIL } from '../../shared/addresses.ts'
import type { EmailServiceId } from '../../shared/supportMail.ts'

export type Diagnostics = BrindleWickApi['diagnostics']

/** Saves the diagnostics file, and starts a message to support that it goes with. */
export function useSupportMail(api: Diagnostics) {
  const [savedFile, setSavedFile] = useState<SavedDiagnostics | null>(null)
  const [fileToDrag, setFileToDrag] = useState('')
  const [problem, setProblem] = useState('')
  const [saving, setSaving] = useState(false)
  const [emailing, setEmailing] = useState(false)

  async function save() {
    setSaving(true)
    setProblem('')
    try {
      const saved = await api.save()
      if (saved) setSavedFile(saved)
    } catch (error) {
      setSavedFile(null)
      setProblem(`Couldn’t save the diagnostics file. ${errorText(error)}`)
    } finally {
      setSaving(false)
    }
  }

  async function showInFolder() {
    setProblem('')
    try {
      if (await api.showInFolder()) return
      setSavedFile(null)
      setProblem('That file isn’t there any more. Save it again.')
    } catch (error) {
      setProblem(errorText(error))
    }
  }

  async function email(service: EmailServiceId) {
    setEmailing(true)
    setProblem('')
    try {
      const fileName = await showFileToSend()
      if (fileName === null) return
      await api.emailSupport(service, fileName)
      setFileToDrag(fileName)
    } catch (error) {
      setFileToDrag('')
      setProblem(
        `Couldn’t open your email. Write to ${SUPPORT_EMAIL} and attach the file. ${errorText(error)}`,
      )
    } finally {
      setEmailing(false)
    }
  }

  /** Shows the file in its folder, saved first if need be; null when the person cancels that. */
  async function showFileToSend(): Promise<string | null> {
    if (savedFile && (await api.showInFolder())) return savedFile.fileName
    setSavedFile(null) // there was none, or it is gone
    const saved = await api.save()
    if (!saved) return null
    setSavedFile(saved)
    await api.showInFolder()
    return saved.fileName
  }

  return { save, saving, savedFile, showInFolder, email, emailing, fileToDrag, problem }
}

export function errorText(error: unknown): string {
  return (error instanceof Error && error.message) || 'Something went wrong.'
}
