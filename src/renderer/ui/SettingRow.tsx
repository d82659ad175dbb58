import type { ReactNode } from 'react';
import { Disclosure } from './Disclosure.tsx';
import { Label } from './Field.tsx';

interface SettingRowProps {
  /** The id of the control. */
  id: string;
  label: string;
  description: ReactNode;
  /** Where and from when the value applies. */
  scope?: string;
  help?: ReactNode;
  /** The control, normally followed by its SettingFeedback. */
  children: ReactNode;
}

/** One setting, a row of a sheet: what it is on the left, its control on the right. */
export function SettingRow({ id, label, description, scope, help, children }: SettingRowProps) {
  return (
    <div
      // The search of the settings leads here.
      data-setting={id}
      tabIndex={-1}
      className="settings-row flex min-h-15 flex-wrap items-center gap-x-6 gap-y-2 border-t border-line px-4 py-2.5 -outline-offset-2 first:rounded-t-3 first:border-t-0 last:rounded-b-3"
    >
      <div className="grid min-w-0 flex-[1_1_16rem] gap-0.5 text-ui">
        <Label htmlFor={id} className="text-body/4.5 font-semibold">
          {label}
        </Label>
        <p className="text-ink-2">{description}</p>
        {scope && <p className="text-small text-ink-3">{scope}</p>}
        {help && (
          <Disclosure label="Learn more" contentClassName="text-ink-2">
            {help}
          </Disclosure>
        )}
      </div>
      <div className="ml-auto flex max-w-full flex-row-reverse items-center gap-3 [&>[role=alert]]:max-w-56">
        {children}
      </div>
    </div>
  );
}
