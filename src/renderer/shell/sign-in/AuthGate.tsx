import type { ReactNode } from 'react';
import { KeychainGate } from './KeychainGate.tsx';
import { LegalConsentGate } from './LegalConsentGate.tsx';
import { LoginWall } from './LoginWall.tsx';
import { useSignInStatus } from './useSignInStatus.ts';
import { WelcomeCeremony } from './WelcomeCeremony.tsx';

/** Lets only a signed-in owner through to the screens. */
export function AuthGate({ children }: { children: ReactNode }) {
  const { data: status, isFetched } = useSignInStatus();
  if (!isFetched) return null;
  if (status?.keychainHold) return <KeychainGate isLocked={status.keychainHold === 'locked'} />;
  if (!status?.user || status.tier === 'anonymous') return <LoginWall />;
  return (
    <LegalConsentGate>
      <WelcomeCeremony>{children}</WelcomeCeremony>
    </LegalConsentGate>
  );
}
