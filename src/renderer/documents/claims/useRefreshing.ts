import { useState } from 'react';
import { toastError } from '#renderer/ui/toastError.ts';

/** A query that fails shows in its claim. Only a refresh that could not be made at all is told here. */
export function useRefreshing(work: () => Promise<void>) {
  const [refreshing, setRefreshing] = useState(false);
  const refresh = () => {
    setRefreshing(true);
    void work()
      .catch(toastError)
      .finally(() => setRefreshing(false));
  };
  return { refreshing, refresh };
}
