/*
 * Provides the frame that the forms of the sign-in screen share: a form that hands its submission
 * to a function, and the row of links below it.
 */
import type { ReactNode } from 'react';
import entrance from './entrance.module.css';
import type { VaultGateState } from './useVaultGate';
import styles from './VaultGate.module.css';

export type GateFormProps = { gate: VaultGateState };

export const GateForm = ({ onSubmit, children }: { onSubmit(): unknown; children: ReactNode }) => (
  <form
    noValidate
    className={styles.form}
    onSubmit={(event) => {
      // Without this, the browser would submit the form itself and reload the page, losing what
      // was typed.
      event.preventDefault();
      onSubmit();
    }}
  >
    {children}
  </form>
);

/**
 * `false` lets a caller write `condition && [label, onPress]`. `GateLinks` leaves such entries
 * out.
 */
type Link = false | [label: ReactNode, onPress: () => void];

/** Links below a form of the sign-in screen, which lead to its other forms. */
export const GateLinks = ({ links }: { links: Link[] }) => (
  <div className={styles.links}>
    {links
      .filter((link) => link !== false)
      .map(([label, onPress], index) => (
        <button key={index} type="button" className={entrance.link} onClick={onPress}>
          {label}
        </button>
      ))}
  </div>
);
