import type { ReactNode } from 'react';
import { Popover } from '#renderer/ui/Popover.tsx';
import { UserProfileForm } from './UserProfileForm.tsx';

/** Opens the owner's profile from a button. */
export const UserProfileCard = ({ children }: { children: ReactNode }) => (
  <Popover trigger={children} label="Your profile" align="end" className="w-80">
    <UserProfileForm />
  </Popover>
);
