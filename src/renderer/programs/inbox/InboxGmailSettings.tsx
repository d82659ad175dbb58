import { Section } from '#renderer/rooms/details/paneParts.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { INBOX_FIRST_RUN_LIMIT, INBOX_GMAIL_TAB_NAMES, INBOX_GMAIL_TABS } from '#shared/inbox/index.ts';

/** Which of Gmail's tabs the room reads. */
export function InboxGmailSettings({ workspaceId }: { workspaceId: string }) {
  const { inbox } = api.useUtils();
  const { data } = api.inbox.gmailTabs.useQuery({ workspaceId }, { staleTime: 0 });
  const save = api.inbox.setGmailTabs.useMutation({
    onSettled: () => Promise.all([inbox.gmailTabs.invalidate(), inbox.work.invalidate()]),
  });
  const { tabs: read = [], shown, account } = data ?? {};
  const offered = INBOX_GMAIL_TABS.filter((tab) => !shown || tab === 'primary' || shown.includes(tab));
  const checked = offered.filter((tab) => read.includes(tab));

  return (
    <Section title="Gmail">
      <div className="space-y-2 text-ui">
        <p className="wrap-anywhere text-ink-2">
          {account ? `Reading ${account}` : 'Gmail is not read yet.'}
        </p>
        {shown?.length === 0 ? (
          <p className="text-ink-2">Your Gmail doesn’t use tabs; Tavrin reads your whole inbox.</p>
        ) : (
          <>
            <div role="group" aria-label="Gmail tabs Tavrin reads" className="flex flex-wrap gap-x-4 gap-y-2">
              {offered.map((tab) => (
                <Checkbox
                  key={tab}
                  label={INBOX_GMAIL_TAB_NAMES[tab]}
                  checked={checked.includes(tab)}
                  disabled={!data || save.isPending || (checked.length === 1 && checked[0] === tab)}
                  onCheckedChange={(on) =>
                    save.mutate({
                      workspaceId,
                      tabs: INBOX_GMAIL_TABS.filter((one) => (one === tab ? on : read.includes(one))),
                    })
                  }
                />
              ))}
            </div>
            <div className="text-small text-ink-3">
              <p>
                Mail in other tabs stays in Gmail, off Work. Check a tab again to bring its unread mail back.
              </p>
              <p>
                A set of tabs Tavrin hasn’t read before gets its {INBOX_FIRST_RUN_LIMIT} newest unread
                reviewed once, about $1 to sort.
              </p>
            </div>
          </>
        )}
        {save.error && (
          <p role="alert" className="text-failed-ink">
            {save.error.message}
          </p>
        )}
      </div>
    </Section>
  );
}
