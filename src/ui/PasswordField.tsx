import { Eye, EyeOff } from 'lucide-react';
import { useState } from 'react';
import { useT } from '../foundation/LocaleProvider';
import { IconButton } from './IconButton';
import { TextField, type TextFieldProps } from './TextField';

export type PasswordFieldProps = Omit<TextFieldProps, 'type' | 'after' | 'before'> & {
  /**
   * Whether the password can be read. For screens that show and hide several passwords at once: without `onShownChange`, the field has no
   * button of its own to show the password.
   */
  shown?: boolean;
  onShownChange?(shown: boolean): void;
};

/**
 * A password field. Its text is hidden until the user presses the button with the eye. Set `autoComplete` to "current-password" or
 * "new-password".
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
