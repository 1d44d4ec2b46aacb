import { Eye, EyeOff } from 'lucide-react';
import { useState } from 'react';
import { useT } from '../foundation/LocaleProvider';
import { IconButton } from './IconButton';
import { TextField, type TextFieldProps } from './TextField';

export type PasswordFieldProps = Omit<TextFieldProps, 'type' | 'after' | 'before'> & {
  /**
   * Whether the password is readable. By default, the field decides this itself, and has a button to show or hide the password. Set `shown`
   * if one button shows and hides several passwords together. Without `onShownChange`, the field then has no button of its own.
   */
  shown?: boolean;
  onShownChange?(shown: boolean): void;
};

/**
 * A field for a password. Its text is hidden until the user presses the button with the eye. Set `autoComplete` to "current-password" or
 * "new-password", so that password managers know what to fill in.
 */
export function PasswordField({ shown, onShownChange, ...props }: PasswordFieldProps) {
  const t = useT();
  const [ownShown, setOwnShown] = useState(false);
  const isShown = shown ?? ownShown;
  const toggle = shown === undefined ? setOwnShown : onShownChange;
  return (
    <TextField
      autoCapitalize="off"
      autoCorrect="off"
      spellCheck={false}
      {...props}
      type={isShown ? 'text' : 'password'}
      after={
        toggle && (
          <IconButton label={t(isShown ? 'ui.hidePassword' : 'ui.showPassword')} onClick={() => toggle(!isShown)}>
            {isShown ? <EyeOff size={20} /> : <Eye size={20} />}
          </IconButton>
        )
      }
    />
  );
}
