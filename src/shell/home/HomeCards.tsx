import type { ComponentType } from 'react';
import { loadInBackground } from '../../foundation/bootReloadGuard';
import { lazyScreen } from '../../ui';
import { features } from '../features';
import { withTexts } from '../withTexts';
import styles from './HomeCards.module.css';

type Card = ComponentType<{ isInThread: boolean }>;

/**
 * Cards that features show beside the screens, such as the offer to install the app. They have a place of their own, so they cover neither
 * messages nor chats.
 */
export const HomeCards = lazyScreen(async () => {
  const cards: Card[] = [];
  await loadInBackground(async () => {
    const loads = features.flatMap((feature) => (feature.cards ? withTexts(feature, feature.cards) : []));
    cards.push(...(await Promise.all(loads)));
  });
  return ({ isInThread }: { isInThread: boolean }) => (
    <div className={styles.cards}>
      {cards.map((Card, index) => (
        <Card key={index} isInThread={isInThread} />
      ))}
    </div>
  );
});
