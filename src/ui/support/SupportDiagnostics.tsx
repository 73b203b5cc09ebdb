import { ChevronDown, ChevronRight, FileDown, Folder, Mail } from 'lucide-react'
import { useState } from 'react'
import type { EmailServiceId } from '../../shared/supportMail.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { DiagnosticsPreview } from './DiagnosticsPreview.tsx'
import { EmailChooser } from './EmailChooser.tsx'
import { readEmailService, writeEmailService } from './emailService.ts'
import { type Diagnostics, useSupportMail } from './useSupportMail.ts'

const DIAGNOSTICS_SUMMARY =
  'The file says which version you have, how Brindlewick is set up on this computer and any recent errors, but never the names or text of your prompts, blocks, variables or chats, or your keys and passwords.'

/** Where the person saves the diagnostics file, looks into it and sends it; nothing without the service. */
export function SupportDiagnostics({ showSummary = true }) {
  const api = window.brindleWick?.diagnostics
  return (
    api && (
      <div className="flex flex-col gap-3 text-small">
        {showSummary && <p className="text-text-3">{DIAGNOSTICS_SUMMARY}</p>}
        <SupportSteps api={api} />
      </div>
    )
  )
}

function SupportSteps({ api }: { api: Diagnostics }) {
  const mail = useSupportMail(api)
  const [service, setService] = useState(readEmailService)
  const [choosing, setChoosing] = useState(false)
  const [showsPreview, setShowsPreview] = useState(false)
  const Chevron = showsPreview ? ChevronDown : ChevronRight

  function choose(chosen: EmailServiceId, remember: boolean) {
    const remembered = remember ? chosen : null
    setChoosing(false)
    setService(remembered)
    writeEmailService(remembered)
    mail.email(chosen)
  }

  return (
    <>
      <div className="flex flex-wrap items-center gap-2">
        <Button size="sm" busy={mail.saving} disabled={mail.emailing} onClick={mail.save}>
          <FileDown aria-hidden />
          Save diagnostics file
        </Button>
        <Button
          variant="outline"
          size="sm"
          busy={mail.emailing}
          disabled={mail.saving}
          onClick={() => (service ? mail.email(service) : setChoosing(true))}
        >
          <Mail aria-hidden />
          Email support
        </Button>
        {service && (
          <button
            type="button"
            title="Choose a different email"
            onClick={() => setChoosing(true)}
            className="rounded-chip px-1 text-caption text-accent hover:underline"
          >
            Change
          </button>
        )}
        <Button
          variant="ghost"
          size="sm"
          aria-expanded={showsPreview}
          onClick={() => setShowsPreview(!showsPreview)}
        >
          <Chevron aria-hidden />
          See what’s included
        </Button>
      </div>

      {mail.savedFile && (
        <div className="flex flex-wrap items-center gap-2">
          <p role="status" className="min-w-0 wrap-anywhere">
            Saved {mail.savedFile.fileName}. Attach it to your email to support.
          </p>
          <Button variant="outline" size="row" onClick={mail.showInFolder}>
            <Folder aria-hidden />
            Show in folder
          </Button>
        </div>
      )}
      {mail.fileToDrag && (
        <p role="status" className="wrap-anywhere">
          Drag the file <strong className="font-semibold">{mail.fileToDrag}</strong> from the folder
          into your email.
        </p>
      )}
      <FieldError>{mail.problem}</FieldError>
      {showsPreview && <DiagnosticsPreview api={api} />}
      <EmailChooser
        open={choosing}
        initial={service}
        onCancel={() => setChoosing(false)}
        onChoose={choose}
      />
    </>
  )
}
