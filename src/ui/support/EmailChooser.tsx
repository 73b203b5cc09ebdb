import { type FormEvent, useId, useState } from 'react'
import { EMAIL_SERVICES, type EmailServiceId } from '../../shared/supportMail.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { Checkbox } from '../foundation/controls/Checkbox.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../foundation/controls/Dialog.tsx'
import { Radio, RadioGroup } from '../foundation/controls/RadioGroup.tsx'

const EMAIL_SERVICE_LABELS: Record<EmailServiceId, string> = {
  gmail: 'Gmail',
  outlook: 'Outlook.com',
  yahoo: 'Yahoo Mail',
  app: 'The email app on this computer',
}

interface EmailChooserFormProps {
  /** The remembered service. */
  initial: EmailServiceId | null
  onCancel: () => void
  onChoose: (service: EmailServiceId, remember: boolean) => void
}

export function EmailChooser({ open, ...props }: EmailChooserFormProps & { open: boolean }) {
  return (
    <Dialog open={open} onOpenChange={props.onCancel}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Email support</DialogTitle>
          <DialogDescription>
            Brindlewick saves the diagnostics file and shows it in its folder, then opens a message
            to support in your email. Drag the file into the message, then send it.
          </DialogDescription>
        </DialogHeader>
        <EmailChooserForm {...props} />
      </DialogContent>
    </Dialog>
  )
}

function EmailChooserForm({ initial, onCancel, onChoose }: EmailChooserFormProps) {
  const id = useId()
  const [service, setService] = useState(initial)
  const [remember, setRemember] = useState(initial !== null)

  function choose(event: FormEvent) {
    event.preventDefault()
    if (service) onChoose(service, remember)
  }

  return (
    <form onSubmit={choose} className="flex flex-col gap-4">
      <div className="flex flex-col gap-1.5">
        <h3 id={`${id}-title`} className="text-caption font-strong">
          Which email do you use?
        </h3>
        <RadioGroup
          aria-labelledby={`${id}-title`}
          value={service}
          onValueChange={(value) => setService(value as EmailServiceId)}
        >
          {EMAIL_SERVICES.map((value) => (
            <Radio key={value} value={value}>
              {EMAIL_SERVICE_LABELS[value]}
            </Radio>
          ))}
        </RadioGroup>
      </div>
      <div className="flex items-center gap-2">
        <Checkbox id={`${id}-remember`} checked={remember} onCheckedChange={setRemember} />
        <label htmlFor={`${id}-remember`}>Remember my choice</label>
      </div>
      <DialogFooter>
        <Button variant="outline" onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" disabled={!service}>
          Continue
        </Button>
      </DialogFooter>
    </form>
  )
}
