import type { ReactNode } from 'react';
import { Disclosure } from './Disclosure.tsx';
import { Label } from './Label.tsx';

interface SettingRowProps {
  /** The id of the control. */
  id: string;
  label: string;
  description: string;
  /** Where and from when the value applies. */
  scope?: string;
  help?: ReactNode;
  /** The control, normally followed by its SettingFeedback. */
  children: ReactNode;
}

/** One setting: what it is on the left, its control on the right. */
export function SettingRow({ id, label, description, scope, help, children }: SettingRowProps) {
  return (
    <div
      // The search of the settings leads here.
      data-setting={id}
      tabIndex={-1}
      className="settings-row grid gap-x-8 gap-y-2 border-t border-line py-4 first:border-t-0 wide:grid-cols-[minmax(0,1fr)_18rem]"
    >
      <div className="grid max-w-[44rem] content-start gap-1 text-ui">
        <Label htmlFor={id}>{label}</Label>
        <p className="text-ink-2">{description}</p>
        {scope && <p className="text-small text-ink-3">{scope}</p>}
        {help && (
          <Disclosure label="Learn more" contentClassName="text-ink-2">
            {help}
          </Disclosure>
        )}
      </div>
      <div className="grid content-start justify-items-start gap-1.5 wide:justify-items-end">{children}</div>
    </div>
  );
}
