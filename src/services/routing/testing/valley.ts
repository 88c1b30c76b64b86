import { drawnGraph } from '../../../../maps/graph/drawn';

/** Two ways from S to T, the northern one a little faster. */
export const valley = drawnGraph(
  `
         B--------------------------------------C
        /                                        \\
       /                                          \\
    A-S                                            T-Z-----------Y
       \\                                          /
        \\                                        /
         D--------------------------------------E
  `,
  { metres: 100, roads: { ASBCTZY: 'secondary 90', SDET: 'secondary 70' } },
);
