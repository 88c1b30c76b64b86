import { useState } from 'react';
import { useT } from '../../i18n/provider';
import { ScreenContent } from '../../theme/page';
import { datedSamples } from './gallerySamples';
import { MapControls, Placing } from './mapGroups';
import { Cameras, SpeedLimits, StatusPills, UnderThePill } from './positionGroups';
import { Routes } from './routeGroup';

/** What the map screen lays over its map, in every state, without the need to bring the app into it. */
export function UiGalleryScreen() {
  const { t } = useT();
  const [samples] = useState(() => datedSamples(Date.now()));
  return (
    <ScreenContent title={t('uiGallery')}>
      <StatusPills samples={samples} />
      <SpeedLimits samples={samples} />
      <Cameras />
      <UnderThePill samples={samples} />
      <Placing samples={samples} />
      <Routes samples={samples} />
      <MapControls />
    </ScreenContent>
  );
}
