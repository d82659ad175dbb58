import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { changeProject } from './projectChangeGuard.ts';

/** Ends Tavrin, once the screen agrees. While runs are working nothing ends until the owner has confirmed it. */
export function useQuit() {
  const { mutateAsync, data, reset } = api.application.quit.useMutation({
    onError: (error) => toast.error(error.message),
  });
  const end = async (confirmed: boolean) => {
    // The owner has been told why it failed.
    await mutateAsync({ confirmed }).catch(() => {});
  };
  return {
    quit: () => void changeProject(() => end(false)),
    /** What the owner has to confirm; 0 while there is no question. */
    workingRuns: data?.workingRuns ?? 0,
    confirm: () => void end(true),
    cancel: reset,
  };
}
