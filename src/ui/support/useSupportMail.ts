import { useState } from 'react'
import type { BrindleWickApi, SavedDiagnostics } from '../../bridge/types.ts'
import { SUPPORT_EMAIL } from '../../shared/addresses.ts'
import type { EmailServiceId } from '../../shared/supportMail.ts'
import { useRequest } from '../foundation/useRequest.ts'

export type Diagnostics = BrindleWickApi['diagnostics']

/** Saves the diagnostics file, and starts a message to support that it goes with. */
export function useSupportMail(api: Diagnostics) {
  const [savedFile, setSavedFile] = useState<SavedDiagnostics | null>(null)
  const [fileToDrag, setFileToDrag] = useState('')
  const { run, running, problem, setProblem } = useRequest(errorText)
  const [step, setStep] = useState<'save' | 'show' | 'email'>()

  function save() {
    setStep('save')
    return run(
      async () => {
        const saved = await api.save()
        if (saved) setSavedFile(saved)
      },
      (error) => {
        setSavedFile(null)
        return `Couldn’t save the diagnostics file. ${errorText(error)}`
      },
    )
  }

  function showInFolder() {
    setStep('show')
    return run(async () => {
      if (await api.showInFolder()) return
      setSavedFile(null)
      setFileToDrag('')
      setProblem('That file isn’t there any more. Save it again.')
    })
  }

  function email(service: EmailServiceId) {
    setStep('email')
    return run(
      async () => {
        const fileName = await showFileToSend()
        if (fileName === null) return
        await api.emailSupport(service, fileName)
        setFileToDrag(fileName)
      },
      (error) => {
        setFileToDrag('')
        return `Couldn’t open your email. Write to ${SUPPORT_EMAIL} and attach the file. ${errorText(error)}`
      },
    )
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

  return {
    save,
    saving: running && step === 'save',
    savedFile,
    showInFolder,
    email,
    emailing: running && step === 'email',
    fileToDrag,
    problem,
  }
}

export function errorText(error: unknown): string {
  return (error instanceof Error && error.message) || 'Something went wrong.'
}
